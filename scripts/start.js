// One process for both: a second one would take a tenth of the whole start to come up.
await import('./ready.js');
await import('../dist/main/main.js');
