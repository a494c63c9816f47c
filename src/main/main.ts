import { showNotice } from '#host';
import { describeStartError } from './app/error-messages';
import { startProgram } from './app/start-program';
import { shouldShowWindows } from './storage/environment';

// Production is the default. With NODE_ENV=development, a new database starts with a story to try things on.
process.env.NODE_ENV ||= 'production';

try {
  const program = await startProgram({ quitOn: ['SIGINT', 'SIGTERM', 'SIGHUP'] });
  if (program) await program.ended;
  else console.log('Tamberlyn is running already. Its window has come forward.');
  process.exit(0);
} catch (error) {
  const reason = `Tamberlyn could not start. ${describeStartError(error)}`;
  console.error(reason);
  if (shouldShowWindows()) await showNotice(reason);
  process.exit(1);
}
