import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** Tests that change a module under those that use it, or the process itself. */
const ALONE = [
  'packages/store/src/driver.test.ts',
  'src/main/pipeline/import.test.ts',
  'src/main/pipeline/live.test.ts',
  'src/main/shell/browser-session.test.ts',
  'src/main/application/start.test.ts',
];

/** The tests that cross rooms take longest. A long one that begins last is waited for by all. */
class LongOnesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => /\/(test|tools)\//.test(moduleId);
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    // Whatever is waited for may take longer on a busy computer.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 20_000 } },
    // Many files share a process, and a test that fails gives nothing back by itself.
    restoreMocks: true,
    globalSetup: 'test/temporary-files.ts',
    sequence: { sequencer: LongOnesFirst },
    projects: [
      { extends: true, test: { name: 'alone', include: ALONE } },
      {
        extends: true,
        // These leave a process as they found it, so one can run many: each reads the sources once, not once a file.
        test: {
          name: 'together',
          include: ['{shared,packages,src,tools,test}/**/*.test.{ts,tsx}'],
          exclude: ALONE,
          isolate: false,
        },
      },
    ],
  },
});
