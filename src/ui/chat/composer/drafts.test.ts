import { beforeEach, expect, test, vi } from 'vitest';
import { chatDraftKey, readChatDraft, takeChatDraft, writeChatDraft } from './drafts';

const [here, there] = ['here', 'there'].map(chatDraftKey) as [string, string];
const draft = (text: string) => ({ text, attachments: [] });

beforeEach(() => {
  const stored: Record<string, string> = {};
  const methods = {
    getItem: (key: string) => stored[key] ?? null,
    setItem: (key: string, value: string) => {
      stored[key] = value;
    },
    removeItem: (key: string) => {
      delete stored[key];
    },
  };
  for (const [name, value] of Object.entries(methods)) Object.defineProperty(stored, name, { value });
  vi.stubGlobal('localStorage', stored);
});

test('what was left in another novel moves here, and stays in one place', () => {
  writeChatDraft(there, draft('Who is '));
  expect(takeChatDraft(here)).toEqual(draft('Who is '));
  expect([readChatDraft(there), readChatDraft(here)]).toEqual([null, draft('Who is ')]);
});

test('an emptied composer stays empty', () => {
  writeChatDraft(here, draft('Who'));
  writeChatDraft(here, draft(' '));
  expect(takeChatDraft(here)).toBeNull();
});

test.each([
  ['nonsense', '{', null],
  ['a text', '"text"', null],
  [
    'parts of a draft',
    '{"text":3,"attachments":[{"type":"scene","entityId":"1"},{"type":"cat","entityId":"2"}]}',
    { text: '', attachments: [{ type: 'scene', entityId: '1' }] },
  ],
])('of %s in the storage the sound part is read', (_, stored, read) => {
  localStorage.setItem(here, stored);
  expect(readChatDraft(here)).toEqual(read);
});
