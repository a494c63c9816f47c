import { ChatToolRegistry, registerChatTools } from '../chat/tools';
import type { Database } from '../storage/database';
import type { buildStory } from './story';

export function buildChatTools(db: Database, services: ReturnType<typeof buildStory>) {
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
  });
  return { chatTools };
}
