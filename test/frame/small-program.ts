import type { Area } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import type { SearchIndexStatus } from '#shared/records/search';
import type { UndoHistoryEntry } from '#shared/records/undo';

const novel = { id: 'mist', title: 'Mist', updatedAt: '2026-03-01T12:00:00Z' };

/** A small replacement of the program with one novel, one title and its history. */
export const program = {
  title: 'Fog',
  /** While this is set, every save fails with this error. */
  failure: null as string | null,
  /** While this is false, one of the screens fails to render. */
  hasMap: false,
  /** The answers of the page to requests to close the window. */
  closeAnswers: [] as string[],
  maximizeToggles: 0,
  undone: [] as string[],
  history: [] as Partial<UndoHistoryEntry>[],
  /** The number of changes that the page has sent since it was opened. */
  requests: 0,
  /** The number of times that the page has read the list of novels. */
  listsRead: 0,
  announceStructure: (_change: Change) => {},
  announceLore: (_change: Change) => {},
  /** True after the first request of the page. */
  isAsked: false,
  /** True when the title screen is open and listens to the program's events. */
  isTitleOpen: false,
  askToClose: () => {},
  publishStatus: (_status: SearchIndexStatus) => {},
  answerStatus: (_status: SearchIndexStatus) => {},

  /** Simulates that the writer accepts a text of the AI. */
  applyAiText() {
    const event = { sceneId: 'opening', undoGroupId: 'g', appliedProse: 'Rain.', source: 'beat_apply' };
    window.dispatchEvent(new CustomEvent('tamberlyn:sceneAiApplied', { detail: event }));
    program.requests += 1;
    program.history.unshift({
      id: 'ai text',
      request: program.requests,
      entityType: 'scene',
      entityId: 'opening',
      actionType: 'scene.content.revision',
      groupId: 'g',
      createdAt: novel.updatedAt,
    });
  },

  async saveTitle(title: string) {
    if (program.failure) throw new Error(program.failure);
    const before = { title: program.title };
    program.history.unshift({
      id: `rename ${program.history.length}`,
      entityType: 'chapter',
      entityId: 'one',
      actionType: 'chapter.rename',
      before,
      after: { title },
      novelLabel: novel.title,
      createdAt: novel.updatedAt,
    });
    program.title = title;
  },
};

const never = () => () => {};
type Change = { novelId: string | null };

/** Lets the test send an event to all listeners of the page. */
function eventsOf(name: 'announceStructure' | 'announceLore') {
  const listeners = new Set<(change: Change) => void>();
  program[name] = (change) => {
    for (const listener of listeners) listener(change);
  };
  return {
    onChange(listener: (change: Change) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** Answers all calls of an area with empty lists, for areas that the tests do not use. */
function quiet(area: Area) {
  const silent = { request: async () => ({ data: [], total: 0 }), message() {}, push: never, stream: never };
  return Object.fromEntries(Object.entries(area).map(([name, { shape }]) => [name, silent[shape]]));
}

const answering = {
  program,
  searchIndex: {
    getStatus: () =>
      new Promise((resolve) => {
        program.answerStatus = resolve;
        program.isAsked = true;
      }),
    onStatus: (listener: typeof program.publishStatus) => {
      program.publishStatus = listener;
      return () => {};
    },
  },
  novels: {
    async getList() {
      program.listsRead += 1;
      return { data: [novel], total: 1 };
    },
    getOne: async () => ({ data: novel }),
  },
  novelPreferences: { get: async () => ({ data: null }) },
  novelViewPositions: { get: async () => ({ data: null }) },
  loreEvents: eventsOf('announceLore'),
  novelStructureEvents: eventsOf('announceStructure'),
  appInfo: { getInfo: async () => ({ version: '1.2.3' }) },
  windowControls: {
    onCloseRequest(listener: () => void) {
      program.askToClose = listener;
      return () => {};
    },
    confirmClose: async () => program.closeAnswers.push('yes'),
    declineClose: async () => program.closeAnswers.push('no'),
    async toggleMaximize() {
      program.maximizeToggles += 1;
    },
  },
  undoHistory: {
    list: async ({ status }: { status: string }) => ({ data: status === 'undo' ? [...program.history] : [] }),
    listGroup: async () => ({ data: [...program.history] }),
    async undo({ id }: { id: string }) {
      const entry = program.history.find((one) => one.id === id)!;
      program.history = program.history.filter((one) => one !== entry);
      program.undone.push(id);
      if (entry.before) program.title = String(entry.before.title);
      return { data: entry };
    },
  },
};

Object.assign(globalThis, { lastRequest: () => program.requests });
for (const [name, area] of Object.entries(channels as Record<string, Area>))
  Object.assign(globalThis, { [name]: quiet(area) });
for (const [name, members] of Object.entries(answering))
  Object.assign(globalThis, {
    [name]: name === 'program' ? program : { ...(globalThis[name as never] as object), ...members },
  });
