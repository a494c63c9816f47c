import type { SceneText } from '#shared/channels/structure';
import { type DocumentNode, docToPlainText } from '#shared/documents/index';
import { hiddenSectionsIn } from '#shared/kept-from-ai';
import type { SceneRevision } from '#shared/records/revisions';
import { bridge } from '../kit/bridge';
import { splitDiffParagraphs } from './diff';

const TEXTS_PER_REQUEST = 20;

type Stamp = Pick<SceneText, 'id' | 'updatedAt'>;

const withoutBeats = { excludeNodeTypes: ['beat'] };

const bridgeRequests = {
  revisions: (
    ids: string[],
  ): Promise<{ data: Pick<SceneRevision, 'id' | 'contentText' | 'contentJson'>[] }> =>
    bridge.sceneRevisions.getMany(ids),
  drafts: (ids: string[]) => bridge.scenes.getTexts(ids),
};

/** Plain texts of drafts and revisions, without beats. Each text is loaded once. */
export class ComparedTexts {
  private readonly revisions = new Map<string, string>();
  private readonly drafts = new Map<string, { updatedAt: string; text: string }>();
  private readonly hiddenParagraphs = new Map<string, ReadonlySet<string>>();

  constructor(private readonly request = bridgeRequests) {}

  async readRevisions(ids: readonly string[]): Promise<void> {
    const missingIds = [...new Set(ids)].filter((id) => !this.revisions.has(id));
    for (const batch of splitIntoRequests(missingIds)) {
      const { data } = await this.request.revisions(batch);
      // Revisions of deleted scenes are missing in the answer. They count as empty.
      for (const id of batch) this.revisions.set(id, '');
      for (const { id, contentText, contentJson } of data) {
        this.revisions.set(id, contentText);
        this.readHidden(id, contentJson);
      }
    }
  }

  async readDrafts(scenes: readonly Stamp[]): Promise<void> {
    const outdated = scenes.filter(({ id, updatedAt }) => this.drafts.get(id)?.updatedAt !== updatedAt);
    for (const batch of splitIntoRequests(outdated)) {
      const { data } = await this.request.drafts(batch.map(({ id }) => id));
      for (const { id, content, updatedAt } of data) {
        this.drafts.set(id, { updatedAt, text: docToPlainText(content, withoutBeats) });
        this.readHidden(id, content);
      }
    }
  }

  private readHidden(id: string, content: unknown) {
    const sections = hiddenSectionsIn(content as DocumentNode | null);
    const paragraphs = sections.flatMap((section) =>
      splitDiffParagraphs(docToPlainText(section, withoutBeats)),
    );
    this.hiddenParagraphs.set(id, new Set(paragraphs));
  }

  /** The paragraphs of a draft or a revision that are hidden from models. */
  readonly hidden = (id: string): ReadonlySet<string> | undefined => this.hiddenParagraphs.get(id);

  readonly revision = (id: string): string => requireLoaded(this.revisions.get(id));
  readonly draft = (sceneId: string): string => requireLoaded(this.drafts.get(sceneId)?.text);
  /** The date of the loaded text. It can be newer than the one in the novel's structure, which is loaded separately. */
  readonly draftDate = (sceneId: string) => this.drafts.get(sceneId)?.updatedAt;
}

/** Throws for a text that was not loaded. Treated as empty, it would show the whole scene as added or removed. */
function requireLoaded(text: string | undefined): string {
  if (text === undefined) throw new Error('This text has not been read yet.');
  return text;
}

function splitIntoRequests<Item>(items: Item[]): Item[][] {
  const count = Math.ceil(items.length / TEXTS_PER_REQUEST);
  return Array.from({ length: count }, (_, batch) =>
    items.slice(batch * TEXTS_PER_REQUEST, (batch + 1) * TEXTS_PER_REQUEST),
  );
}
