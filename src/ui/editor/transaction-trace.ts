import { Extension } from '@tiptap/core';
import type { Transaction } from '@tiptap/pm/state';
import { readSwitch } from '#shared/switches';
import { metaKeys } from '../kit/library-internals';

/**
 * Writes every transaction of every editor to the console while it is switched on: by `?editorTrace=1` in the
 * page's address, or for longer by `tamberlynEditorTrace.enable()` in the console.
 */

const storageKey = 'tamberlyn:editor-transaction-trace';

interface TraceState {
  enabled: boolean;
  source: 'query' | 'storage' | 'env' | 'default';
}

function readStorage(): string | null {
  try {
    return localStorage.getItem(storageKey);
  } catch {
    // The browser can be set to refuse any storage.
    return null;
  }
}

/**
 * The cached switch, since it is read for every transaction. It is cleared when the switch changes, here or in another
 * window.
 */
let cachedState: TraceState | undefined;
const readTraceState = (): TraceState => (cachedState ??= readSwitches());

function readSwitches(): TraceState {
  const { search } = window.location;
  const inQuery = search ? readSwitch(new URLSearchParams(search).get('editorTrace')) : undefined;
  if (inQuery !== undefined) return { enabled: inQuery, source: 'query' };
  const inStorage = readSwitch(readStorage());
  if (inStorage !== undefined) return { enabled: inStorage, source: 'storage' };
  const builtIn = readSwitch(import.meta.env.EDITOR_TRANSACTION_TRACE ?? '0');
  return builtIn === undefined ? { enabled: false, source: 'default' } : { enabled: builtIn, source: 'env' };
}

function store(value: '0' | '1' | null) {
  try {
    if (value === null) localStorage.removeItem(storageKey);
    else localStorage.setItem(storageKey, value);
  } catch {
    // Without storage the switch in the address still works.
  }
  cachedState = undefined;
}

const consoleSwitch = {
  enable: () => store('1'),
  disable: () => store('0'),
  toggle: () => store(readTraceState().enabled ? '0' : '1'),
  clear: () => store(null),
  status: readTraceState,
};

declare global {
  var tamberlynEditorTrace: typeof consoleSwitch | undefined;
}

let traced = 0;

function describe(transaction: Transaction) {
  const { docChanged, selectionSet, storedMarksSet, scrolledIntoView, steps } = transaction;
  return {
    docChanged,
    selectionSet,
    storedMarksSet,
    scrolledIntoView,
    stepCount: steps.length,
    stepNames: steps.map((step) => (step as { jsonID?: string }).jsonID ?? 'UnknownStep'),
    metaKeys: metaKeys(transaction),
  };
}

export const TransactionTrace = Extension.create({
  name: 'transactionTrace',
  priority: 1000,

  onBeforeCreate() {
    if (globalThis.tamberlynEditorTrace) return;
    globalThis.tamberlynEditorTrace = consoleSwitch;
    window.addEventListener('storage', () => {
      cachedState = undefined;
    });
  },

  dispatchTransaction({ transaction, next }) {
    const { enabled, source } = readTraceState();
    if (!enabled) return next(transaction);
    const id = ++traced;
    const start = performance.now();
    console.info('[Editor Trace] start', { id, source, ...describe(transaction) });
    next(transaction);
    console.info('[Editor Trace] end', { id, elapsedMs: Number((performance.now() - start).toFixed(3)) });
  },
});
