// Both scripts run in one process, because starting a second one takes a tenth of the start-up time.
await import('./ready.js');
await import('../dist/main/main.js');
