// Checks launch options. If the application would refuse them, this prints the reason and ends with the same exit code
// as a refused launch.
import { launchRefusal } from '../src/main/application/refusal.ts';
import { parseLaunchOptions } from '../src/main/contracts/launch-options.ts';
import { isPackaged } from '../src/main/contracts/runtime.ts';

const refusal = launchRefusal(parseLaunchOptions(process.argv.slice(2)), isPackaged());
if (refusal !== null) {
  console.error(refusal);
  process.exitCode = 2;
}
