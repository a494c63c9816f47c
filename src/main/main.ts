import { startProgram } from './app/program';

try {
  const program = await startProgram({ quitOn: ['SIGINT', 'SIGTERM', 'SIGHUP'] });
  if (program) await program.ended;
  else console.log('Tamberlyn is running already. Its window has come forward.');
  process.exit(0);
} catch {
  process.exit(1);
}
