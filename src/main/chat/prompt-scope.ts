import { type TemplateContext, TemplateObject } from '#shared/prompts/language/index';
import { PovContext } from '../prompts/views/pov-view';
import { Story } from '../prompts/views/story';
import { memoizeMembers } from '../prompts/views/story-object';
import { StoryViews } from '../prompts/views/story-views';
import type { Database } from '../storage/database';
import type { Audience } from '../story/lore-for-ai';

/**
 * The variables of a chat prompt: the novel and its point of view, but no scene. The story is only read when the prompt
 * uses one of them.
 */
export function buildChatPromptContext(
  db: Database,
  novelId: string | null,
  audience: Audience,
): TemplateContext {
  if (!novelId) return {};
  let views: StoryViews | undefined;
  const read = () => {
    views ??= new StoryViews(db, new Story(db, novelId, audience));
    return views;
  };
  return new TemplateObject({
    members: memoizeMembers({
      novel: () => read().novel,
      pov: () => new PovContext(read(), read().story.novel.pov ?? undefined),
    }),
  });
}
