import { showNotice } from '#host';
import { describeLostBrowser, describeStartError } from './app/error-messages';
import { startProgram } from './app/start-program';
import { shouldShowWindows } from './storage/environment';

// Production is the default. With NODE_ENV=development, a new database starts with a story to try things on.
process.env.NODE_ENV ||= 'production';

/** Tells the writer why no window is open. */
async function tell(reason: string) {
  console.error(reason);
  if (shouldShowWindows()) await showNotice(reason);
}

try {
  const program = await startProgram({ quitOn: ['SIGINT', 'SIGTERM', 'SIGHUP'] });
  if (program) await program.ended;
  else console.log('Tamberlyn is running already. Its window has come forward.');
  if (program?.hasLostBrowser) await tell(describeLostBrowser(program.hasLostText));
  process.exit(0);
} catch (error) {
  await tell(`Tamberlyn could not start. ${describeStartError(error)}`);
  process.exit(1);
}
