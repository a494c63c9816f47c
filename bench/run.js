import { join } from 'node:path';
import { runnerImport } from 'vite';

// Whatever the program says while it is measured would stand between the lines of the table.
process.env.LOG_LEVEL ??= 'error';
process.env.NODE_ENV = 'production';
await runnerImport(join(import.meta.dirname, 'index.ts'), { configFile: false });
