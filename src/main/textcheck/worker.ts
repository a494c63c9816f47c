/*
 * Connects the message port of a worker thread to the request handler, and throws when loaded
 * outside a worker.
 */
import { parentPort } from 'node:worker_threads';
import type { TextCheckWorkerReady } from './protocol';
import { handleTextCheckWorkerMessage } from './worker-messages';

if (!parentPort) throw new Error('textCheckWorker started without parent port');
const port = parentPort;

port.on('message', (message) => handleTextCheckWorkerMessage(message, (reply) => port.postMessage(reply)));
// Sent only after the listener above is attached.
port.postMessage({ ready: true } satisfies TextCheckWorkerReady);
