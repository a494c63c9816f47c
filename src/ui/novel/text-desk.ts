import { lineOfRequests } from '../kit/in-turn';
import type { SceneContent } from './scene-texts';

/**
 * Where a scene's text passes between the page and the program. Editors come and go while a request is under way: the next
 * one goes on with what the last one has shown and sent.
 */
export class TextDesk {
  /** The stored text that an editor has shown last, or has made. */
  shown: SceneContent | undefined;
  /** The stored text of which the writer makes theirs, whatever has come since, and its date. */
  base: SceneContent | undefined;
  basedOn: string | undefined;
  /** Something was saved since the last version. */
  isInNoVersion = false;

  show(text: SceneContent, date: string | undefined) {
    this.shown = text;
    this.base = text;
    this.basedOn = date;
  }

  /** Each request about a text builds on the one before: a save says on which text it is based. */
  readonly inTurn = lineOfRequests();
}
