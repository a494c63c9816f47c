import { join } from 'node:path';
import { runnerImport } from 'vite';

// Log messages of the program would appear between the lines of the table.
process.env.LOG_LEVEL ??= 'error';
process.env.NODE_ENV = 'production';
// Certificates that a developer's machine needs for its package registry. Reading them would slow down each start of Node.
delete process.env.NODE_EXTRA_CA_CERTS;
await runnerImport(join(import.meta.dirname, 'index.ts'), { configFile: false });
