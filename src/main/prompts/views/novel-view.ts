/*
 * Offers the novel's data and its long texts to templates. The members are functions that run when
 * a template first reads them, and `memoizeMembers` keeps the result, so a prompt that never asks
 * for the prose does not pay for it.
 */
import { TemplateObject } from '#shared/prompts/language/index';
import { getLanguageName } from '../../story/languages';
import { xmlAttribute } from '../xml/index';
import { writeNovel, writeOutline, writeOutlineStats } from './novel-texts';
import type { Story } from './story';
import { memoizeMembers } from './story-object';
import type { StoryViews } from './story-views';

/** The novel as a template value. */
export class NovelContext extends TemplateObject {
  /**
   * `StoryViews` calls this while it is still being built, before its map of parts exists. Read
   * only `story` here and leave other uses of `views` to the members.
   */
  constructor(views: StoryViews) {
    const { story } = views;
    const { id, title, author, tense, language, seriesId } = story.novel;
    super({
      members: memoizeMembers({
        id: () => id,
        title: () => title,
        author: () => author,
        tense: () => `${tense} tense`,
        language: () => getLanguageName(language),
        hasSeries: () => (seriesId ? true : null),
        outline: () => writeOutline(story),
        outlineStats: () => writeOutlineStats(story, novelAttributes(story)),
        fullText: () => writeNovel(views),
      }),
      // The novel as text is just an empty element with attributes. The prose comes only through
      // `fullText`.
      text: () => `<novel ${novelAttributes(story).join(' ')}/>`,
    });
  }
}

function novelAttributes({ novel: { title, author, tense } }: Story): string[] {
  return [
    xmlAttribute('title', title),
    ...(author ? [xmlAttribute('author', author)] : []),
    xmlAttribute('tense', tense),
  ];
}
