// Starts the stand-in for the intake service, for a development build to upload to.
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startIntake } from './service.ts';

const [folder = join(tmpdir(), 'orvane-intake'), port = '9090'] = process.argv.slice(2);
const { origin } = await startIntake(folder, Number(port));
console.log(`Uploads are kept in ${folder}.
Start the application with: npm start -- --allow-upload --intake=${origin}`);
