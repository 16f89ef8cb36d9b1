import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{shared,packages,src,tools,test}/**/*.test.{ts,tsx}'],
    testTimeout: 30_000,
  },
});
