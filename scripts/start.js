// Both run in one process: starting a second one would take a tenth of the whole start.
await import('./ready.js');
await import('../dist/main/main.js');
