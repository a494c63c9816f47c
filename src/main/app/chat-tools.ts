import * as channels from '#shared/channels/index';
import { ChatToolRegistry, registerChatTools } from '../chat/tools';
import type { Ground } from './services';
import type { buildStory } from './story';
import type { buildTextChecks } from './text-checks';

type Collaborators = ReturnType<typeof buildStory> & ReturnType<typeof buildTextChecks>;

/** The tools of every chat. Windows and checks follow what they change. */
export function buildChatTools({ db, broadcast }: Ground, services: Collaborators) {
  const { spellcheck, rechecks } = services;
  const chatTools = new ChatToolRegistry();
  registerChatTools(chatTools, {
    db,
    actsModel: services.acts,
    chaptersModel: services.chapters,
    novelsModel: services.novels,
    scenesModel: services.scenes,
    sceneRevisionsModel: services.sceneRevisions,
    notesModel: services.notes,
    loreEntriesModel: services.loreEntries,
    loreFieldsModel: services.loreFields,
    loreFieldSelectOptionsModel: services.loreFieldSelectOptions,
    onLoreChanged: (event) => {
      if (event.entity === 'lore_entry') {
        spellcheck.invalidateLoreWordsCache();
        void rechecks.refreshNovelTextChecks(event.novelId);
      }
      broadcast(channels.loreEvents.onChange, event);
    },
    onNoteChanged: (event) => broadcast(channels.noteEvents.onChange, event),
    onStructureChanged: (event) => broadcast(channels.novelStructureEvents.onChange, event),
  });
  return { chatTools };
}
