import { join } from 'node:path';
import { runnerImport } from 'vite';

// Log messages of the program would appear between the lines of the table.
process.env.LOG_LEVEL ??= 'error';
process.env.NODE_ENV = 'production';
await runnerImport(join(import.meta.dirname, 'index.ts'), { configFile: false });
