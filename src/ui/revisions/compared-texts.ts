import type { SceneText } from '#shared/channels/structure';
import { docToPlainText } from '#shared/documents/index';
import type { SceneRevision } from '#shared/records/revisions';
import { bridge } from '../kit/bridge';

/** So many long texts in one request hold nobody up. */
const atOnce = 20;

type Stamp = Pick<SceneText, 'id' | 'updatedAt'>;

const fromProgram = {
  revisions: (ids: string[]): Promise<{ data: Pick<SceneRevision, 'id' | 'contentText'>[] }> =>
    bridge.sceneRevisions.getMany(ids),
  drafts: (ids: string[]) => bridge.scenes.getTexts(ids),
};

/** What stands in the scenes and what stood in their revisions, as plain text without beats. Each is read once. */
export class ComparedTexts {
  private readonly revisions = new Map<string, string>();
  private readonly drafts = new Map<string, { updatedAt: string; text: string }>();

  constructor(private readonly request = fromProgram) {}

  async readRevisions(ids: readonly string[]): Promise<void> {
    const missing = [...new Set(ids)].filter((id) => !this.revisions.has(id));
    for (const piece of inPieces(missing)) {
      const { data } = await this.request.revisions(piece);
      // A text that is not answered went with its scene.
      for (const id of piece) this.revisions.set(id, '');
      for (const { id, contentText } of data) this.revisions.set(id, contentText);
    }
  }

  async readDrafts(scenes: readonly Stamp[]): Promise<void> {
    const outdated = scenes.filter(({ id, updatedAt }) => this.drafts.get(id)?.updatedAt !== updatedAt);
    for (const piece of inPieces(outdated)) {
      const { data } = await this.request.drafts(piece.map(({ id }) => id));
      for (const { id, content, updatedAt } of data) {
        this.drafts.set(id, { updatedAt, text: docToPlainText(content, { excludeNodeTypes: ['beat'] }) });
      }
    }
  }

  readonly revision = (id: string): string => known(this.revisions.get(id));
  readonly draft = (sceneId: string): string => known(this.drafts.get(sceneId)?.text);
  /** The structure of the novel may not know yet that the writer has just written there. */
  readonly draftDate = (sceneId: string) => this.drafts.get(sceneId)?.updatedAt;
}

/** An unread text would look like an empty one, and its scene as if all of it had been written or deleted. */
function known(text: string | undefined): string {
  if (text === undefined) throw new Error('This text has not been read yet.');
  return text;
}

function inPieces<Item>(items: Item[]): Item[][] {
  const count = Math.ceil(items.length / atOnce);
  return Array.from({ length: count }, (_, piece) => items.slice(piece * atOnce, (piece + 1) * atOnce));
}
