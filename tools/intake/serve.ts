// Starts the stand-in for the intake service, for a development build to upload to.
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { startIntake } from './service.ts';

const {
  values: { help },
  positionals: [folder = join(tmpdir(), 'orvane-intake'), port = '9090'],
} = parseArgs({ options: { help: { type: 'boolean' } }, allowPositionals: true });
if (help) {
  console.log(`Usage: npx node tools/intake/serve.ts [FOLDER [PORT]]

Keeps uploads in ${folder}, and hears on port ${port}.`);
  process.exit();
}
const { origin } = await startIntake(folder, Number(port));
console.log(`Uploads are kept in ${folder}.
Start the application with: npm start -- --allow-upload --intake=${origin}`);
