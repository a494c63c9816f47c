/*
 * Fills a small novel through the story services and puts the new ids into arguments, keyed by
 * tool name. The calls are only data; nothing here runs them. Each is written for the novel as it
 * is returned, and some editing calls remove what others name: delete_lore_entry and
 * update_lore_entry both use Ann. Running one can therefore spoil another on the same novel.
 */
import { openChatTools } from './chat-tools';
import { paragraph } from './small-novel';

/** Creates a novel with one record of each kind, and a valid call for each tool. */
export function prepareToolCalls() {
  const tools = openChatTools({ a: 'Ann rows.', b: 'Bea waits.' });
  const { story } = tools;
  story.scenes.update('a', { summary: 'Ann crosses.' });
  const own = { novelId: 'novel' };
  // The variable `act` is the id of the new act Two, while the string 'act' names the act that was
  // there before. The same goes for `chapter` and 'chapter' below.
  const act = story.acts.create({ ...own, title: 'Two' }).id;
  // Stone starts in the earlier act, so move_chapter really takes it to another act, and
  // reorder_chapters has two chapters to put in order.
  const chapter = story.chapters.create({ actId: 'act', title: 'Stone' }).id;
  const note = story.notes.create({ ...own, name: 'Plot', content: paragraph('Bea plans.') }).id;
  const home = story.loreFields.create({ ...own, name: 'Home', type: 'dropdown' }).id;
  const age = story.loreFields.create({ ...own, name: 'Age', type: 'line' }).id;
  const past = story.loreFields.create({ ...own, name: 'Past', type: 'text' }).id;
  const [isle, shore] = ['Isle', 'Shore'].map(
    (label) => story.loreFieldSelectOptions.create({ loreFieldId: home, label }).id,
  );
  // A text detail keeps its document as a JSON string in `contents`; the line detail for Age holds
  // plain text.
  const born = JSON.stringify(paragraph('Born poor.'));
  // Ann has no value for Home yet. That leaves set_lore_entry_details one detail to add, Home, and
  // one to clear, Age.
  const fields = { [age]: { textarea: { contents: '40' } }, [past]: { textarea: { contents: born } } };
  const ann = story.loreEntries.create({ ...own, name: 'Ann', description: 'Rows.', fields }).id;

  const reading: Record<string, object> = {
    search_lore_entries: { query: 'ann' },
    list_lore_entries: {},
    get_lore_entry: { id: ann },
    list_lore_fields: {},
    get_lore_field: { id: home },
    search_notes: {},
    get_notes: { ids: [note] },
    search_scenes_by_phrase: { query: 'rows' },
    search_scenes_by_label: { labelName: 'draft' },
    search_scenes_by_pov: { characterId: ann },
    search_structure_by_phrase: { query: 'rows' },
    get_story_structure: {},
    get_scenes: { ids: ['a'] },
    get_novel_outline_snapshot: { includeManuscriptPreview: true },
    analyze_scene_summary_alignment: {},
  };
  // The order of options names Shore twice, so that call also covers a list with a duplicate.
  // reorder_acts puts Two before the earlier act, and reorder_scenes turns a, b into b, a.
  const editing: Record<string, object> = {
    create_lore_entry: { name: 'Bea', details: [{ fieldId: home, optionLabel: 'Isle' }] },
    update_lore_entry: { id: ann, patch: { name: 'Anna', description: 'Sinks.' }, tags: { add: ['river'] } },
    delete_lore_entry: { id: ann, confirm: true },
    create_lore_field: { name: 'Eyes', type: 'dropdown', options: ['Blue'] },
    update_lore_field: { id: home, patch: { name: 'House' } },
    delete_lore_field: { id: home, confirm: true },
    create_lore_field_option: { loreFieldId: home, label: 'Boat' },
    update_lore_field_option: { id: isle, patch: { label: 'Island', color: 'blue' } },
    delete_lore_field_option: { id: isle, confirm: true },
    reorder_lore_field_options: { loreFieldId: home, optionIds: [shore, isle, shore] },
    set_lore_entry_details: {
      entryId: ann,
      details: [{ fieldId: home, optionId: isle }],
      clear: ['Age'],
      confirm: true,
    },
    batch_update_lore_entries: { updates: [{ id: ann, patch: { type: 'character' } }], confirm: true },
    create_note: { contentText: 'New' },
    update_note: { id: note, name: 'Plan', contentText: 'Other' },
    delete_notes: { id: note, confirm: true },
    create_act: {},
    update_act: { id: act, title: 'Flood' },
    delete_act: { id: 'act', confirm: true },
    reorder_acts: { actOrder: [act, 'act'] },
    create_chapter: { actId: act },
    update_chapter: { id: chapter, actId: act, title: 'Fire' },
    delete_chapter: { id: 'chapter', confirm: true },
    move_chapter: { chapterId: chapter, toActId: act },
    reorder_chapters: { actId: 'act', chapterOrder: [chapter, 'chapter'] },
    create_scene: { chapterId: chapter, contentText: 'Cid sinks.' },
    create_scene_beats: { sceneId: 'a', beats: [{ instruction: 'Go' }] },
    update_scene: { id: 'a', contentText: 'Ann sinks.', summary: 'She sinks.', subtitle: 'Deep', pov: null },
    delete_scene: { id: 'a', confirm: true },
    move_scene: { sceneId: 'a', toChapterId: chapter },
    reorder_scenes: { chapterId: 'chapter', sceneOrder: ['b', 'a'] },
    apply_outline_blueprint: {
      mode: 'replace_existing',
      structureMode: 'scenes_only',
      scenes: [{}],
      confirm: true,
    },
    split_scenes_into_chapters: {
      chapters: [{ sceneIds: ['b'] }, { sceneIds: ['a'] }],
      removeEmptyChapters: true,
      confirm: true,
    },
  };
  // Only records with generated ids need to be handed over; callers can write 'act', 'chapter',
  // 'a' and 'b' themselves.
  return { tools, reading, editing, ids: { note, ann, home, past } };
}
