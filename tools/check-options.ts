// Ends with the code of a refused launch, and says why, when the application would refuse these options.
import { launchRefusal } from '../src/main/application/refusal.ts';
import { parseLaunchOptions } from '../src/main/contracts/launch-options.ts';
import { isPackaged } from '../src/main/contracts/runtime.ts';

const refusal = launchRefusal(parseLaunchOptions(process.argv.slice(2)), isPackaged());
if (refusal !== null) {
  console.error(refusal);
  process.exitCode = 2;
}
