import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    // Whatever is waited for may take longer on a busy computer.
    testTimeout: 30_000,
    hookTimeout: 30_000,
    expect: { poll: { timeout: 20_000 } },
    projects: [
      {
        extends: true,
        // These change nothing that outlives a file: one process can run many, which halves their time.
        test: { name: 'parts', include: ['{shared,packages,src/page}/**/*.test.{ts,tsx}'], isolate: false },
      },
      {
        extends: true,
        test: {
          name: 'application',
          include: ['{src,tools,test}/**/*.test.{ts,tsx}'],
          exclude: ['src/page/**'],
        },
      },
    ],
  },
});
