// Checks launch options where no window can be shown, so that the application itself is not started. If it would refuse
// them, this prints the reason and ends with the same exit code.
import { launchRefusal } from '../src/main/application/refusal.ts';
import { parseLaunchOptions } from '../src/main/contracts/launch-options.ts';
import { isPackaged } from '../src/main/contracts/runtime.ts';

const refusal = launchRefusal(parseLaunchOptions(process.argv.slice(2)), isPackaged());
if (refusal !== null) {
  console.error(refusal);
  process.exitCode = 2;
}
