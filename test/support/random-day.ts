/*
 * Fills a database with a small novel and then changes it step by step at random. Each call of
 * `act` runs either one change through the story's services, as a writer would make it, or a whole
 * reply of tool calls, as a model would. Steps look up their ids in the database when they run, so
 * they follow what earlier steps have created or removed. All choices draw from one generator made
 * from the seed, so adding or moving a draw changes the steps that follow. `story` and `chatTools`
 * are shared by all steps and replaced together by `restart`.
 */
import { buildChatTools } from '../../src/main/app/chat-tools';
import { buildStory } from '../../src/main/app/story';
import { ChatToolsPlugin } from '../../src/main/chat/tools';
import { KnownTexts } from '../../src/main/chat/tools/known-texts';
import type { DatabaseHandles } from '../../src/main/storage/database';
import type { StructureMode } from '../../src/shared/records/novels';
import { createRandom } from './seeded-random';
import { insertSmallNovel, paragraph } from './small-novel';

/**
 * The result may be a promise, since `act` awaits it.
 */
type Work = () => unknown;

/** Makes random changes, by a writer and by models, to everything that can be undone. */
export function openRandomDay(handles: DatabaseHandles, seed: number) {
  const { pick, below } = createRandom(seed);
  const { db, sqlite } = handles;
  insertSmallNovel(db, { dawn: 'Ann rows.', noon: 'Tom waits.', dusk: 'Rain.', night: 'Ann sleeps.' });
  // Both variables are reassigned by `restart`. The steps below must read them when they run and
  // not keep a copy, or they would go on using the old services.
  let story = buildStory(handles);
  let { chatTools } = buildChatTools(db, story);
  fillLore(handles, story);

  // The names of the steps so far, in order, for the caller to read.
  const done: string[] = [];
  // The number makes each word new, as in "Ann w1" and "Fog w2", so a renaming never repeats an
  // earlier generated name.
  let count = 0;
  const word = () => {
    count += 1;
    return `${pick(['Ann', 'Tom', 'Fog'])} w${count}`;
  };

  // `pluck` returns the bare value of the first column instead of a row object.
  const ids = (query: string, ...values: unknown[]) =>
    sqlite
      .prepare(query)
      .pluck()
      .all(...values) as string[];
  // Needs the aliases `a` for acts and `c` for chapters. A chapter or scene inside an act that is
  // no longer active is left out, even if its own state is still active.
  const visible = "a.state = 'active' and (c.id is null or c.state = 'active')";
  const acts = () => ids("select id from acts where state = 'active' order by position");
  const chapters = () =>
    ids(
      `select c.id from acts a join chapters c on act_id = a.id where ${visible} order by a.position, c.position`,
    );
  const scenes = () =>
    ids(
      `select s.id from acts a join chapters c on act_id = a.id join scenes s on chapter_id = c.id
        where ${visible} and s.state = 'active' order by a.position, c.position, s.position`,
    );
  // Names of tables and columns cannot be bound as parameters, so they are put into the text of
  // the query, while the id is bound. Only the state of the children is checked here, not that of
  // their parent.
  const inside = (table: string, parent: string, id: string) =>
    ids(`select id from ${table} where state = 'active' and ${parent} = ? order by position`, id);
  // Has no condition on the state, so `archive` can also find archived entries and make them
  // active again. The id settles the order of entries created at the same time.
  const entries = () => ids('select id from lore_entries order by created_at, id');
  const fields = () => ids("select id from lore_fields where state = 'active' order by created_at, id");
  const options = () =>
    ids("select id from lore_field_select_options where state = 'active' order by position, id");
  const labels = () => ids('select id from labels order by position, id');
  const notes = () => ids("select id from notes where state = 'active' order by created_at, id");
  const prompts = () => ids('select id from prompts order by created_at, id');
  const mode = () => ids('select structure_mode from novels')[0];
  // Each id gets its random number before the sort, because a comparison that drew new numbers
  // would contradict itself. Equal numbers keep their order, and the given list stays unchanged.
  const shuffled = (list: string[]) =>
    list
      .map((id) => [below(100), id] as const)
      .sort(([one], [other]) => one - other)
      .map(([, id]) => id);
  /** A new order by a page that may not know one of the parts yet. */
  const reordered = (list: string[]) => shuffled(list).slice(below(2));

  /** Creates an action on a random item of a list. It does nothing if the list is empty. */
  const on = (list: () => string[], work: (id: string) => unknown): Work => {
    // The list is read when the step runs, not when it is defined, since its items change all the
    // time.
    return () => {
      const all = list();
      return all.length ? work(pick(all)) : undefined;
    };
  };
  // Creates an action that moves the first one or two children of a random parent to another one.
  // If x and y leave a parent with x, y and z, `fromOrder` is z alone, and `toOrder` mixes x and y
  // with the children already there. `work` gets the id of x, while y appears only in the orders.
  const move = (
    parents: () => string[],
    children: (id: string) => string[],
    work: (id: string, from: string, to: string, orders: { fromOrder: string[]; toOrder: string[] }) => void,
  ): Work => {
    return () => {
      // Taking the first two of a shuffled list gives two different parents. With fewer than two,
      // `to` is undefined and the action does nothing, as it does for a parent without children.
      const [from, to] = shuffled(parents());
      const moving = from && to ? children(from).slice(0, 1 + below(2)) : [];
      if (!moving.length) return;
      const fromOrder = children(from!).filter((id) => !moving.includes(id));
      work(moving[0]!, from!, to!, { fromOrder, toOrder: shuffled([...children(to!), ...moving]) });
    };
  };
  const scenesIn = (id: string) => inside('scenes', 'chapter_id', id);
  const chaptersIn = (id: string) => inside('chapters', 'act_id', id);
  // The scene and its revision get the same content, so the paragraph is made once.
  const write = (id: string) => {
    const content = paragraph(word());
    story.scenes.update(id, { content });
    story.sceneRevisions.create({ sceneId: id, content });
  };
  // Makes a detail in the shape that the type of the field asks for: a list with one option, or an
  // empty list if there is none, for a dropdown, and a text for other types.
  const value = (fieldId: string) => {
    const { type } = story.loreFields.getOne(fieldId)!;
    // Options are not filtered by state here, so one that is no longer active can be chosen too.
    const [option] = ids('select id from lore_field_select_options where lore_field_id = ?', fieldId);
    return type === 'dropdown'
      ? { select: { values: option ? [option] : [] } }
      : { textarea: { contents: word() } };
  };

  // The changes of a writer to acts, chapters and scenes. A key is the name that `act` notes in
  // `done`.
  const structure: Record<string, Work> = {
    // In the other two modes this gives false and creates nothing, though the step is still noted.
    newAct: () => mode() === 'acts_chapters_scenes' && story.acts.create({ novelId: 'novel', title: word() }),
    newChapter: on(acts, (actId) => story.chapters.create({ actId, title: word() })),
    newScene: on(chapters, (chapterId) => story.scenes.create({ chapterId, subtitle: word() })),
    renameAct: on(acts, (id) => story.acts.update(id, { title: word() })),
    renameChapter: on(chapters, (id) => story.chapters.update(id, { title: word() })),
    removeAct: on(acts, (id) => story.acts.remove(id)),
    removeChapter: on(chapters, (id) => story.chapters.remove(id)),
    removeScene: on(scenes, (id) => story.scenes.remove(id)),
    // `reordered` may drop one id, so with three acts the service may be given an order of only
    // two.
    orderActs: () => story.acts.reorder('novel', reordered(acts())),
    orderChapters: on(acts, (id) => story.chapters.reorder(id, reordered(chaptersIn(id)))),
    orderScenes: on(chapters, (id) => story.scenes.reorder(id, reordered(scenesIn(id)))),
    moveScenes: move(chapters, scenesIn, (sceneId, fromChapterId, toChapterId, orders) =>
      story.scenes.move({ sceneId, fromChapterId, toChapterId, ...orders }),
    ),
    moveChapters: move(acts, chaptersIn, (chapterId, fromActId, toActId, orders) =>
      story.chapters.move({ chapterId, fromActId, toActId, ...orders }),
    ),
    // The mode is chosen without regard to the acts and chapters that exist at the moment, and it
    // may be the current one again.
    mode: () =>
      story.novels.update('novel', {
        structureMode: pick<StructureMode>(['acts_chapters_scenes', 'chapters_scenes', 'scenes_only']),
      }),
  };
  const texts: Record<string, Work> = {
    write: on(scenes, write),
    summary: on(scenes, (id) => story.scenes.update(id, { summary: word() })),
    heading: on(scenes, (id) => story.scenes.update(id, { subtitle: word(), pov: { type: 'first_person' } })),
    // Needs no existing item and so is not wrapped in `on`. This is how a list that has become
    // empty fills again.
    newNote: () => story.notes.create({ novelId: 'novel', content: paragraph(word()) }),
    note: on(notes, (id) => story.notes.update(id, { name: word(), content: paragraph(word()) })),
    removeNote: on(notes, (id) => story.notes.remove(id)),
  };
  // Where a step needs two items, the inner `on` creates an action for the item already picked and
  // calls it at once. If either list is empty, nothing happens.
  const lore: Record<string, Work> = {
    newEntry: () => story.loreEntries.create({ novelId: 'novel', name: word(), description: word() }),
    entry: on(entries, (id) => story.loreEntries.update(id, { name: word(), tags: [word()] })),
    detail: on(entries, (id) =>
      on(fields, (field) => story.loreEntries.update(id, { changedFields: { [field]: value(field) } }))(),
    ),
    archive: on(entries, (id) =>
      story.loreEntries.update(id, { state: pick(['archived', 'active'] as const) }),
    ),
    removeEntry: on(entries, (id) => story.loreEntries.remove(id)),
    newField: () =>
      story.loreFields.create({ novelId: 'novel', name: word(), type: pick(['line', 'dropdown'] as const) }),
    field: on(fields, (id) => story.loreFields.update(id, { name: word() })),
    removeField: on(fields, (id) => story.loreFields.remove(id)),
    newOption: on(fields, (loreFieldId) =>
      story.loreFieldSelectOptions.create({ loreFieldId, label: word() }),
    ),
    option: on(options, (id) => story.loreFieldSelectOptions.update(id, { label: word() })),
    removeOption: on(options, (id) => story.loreFieldSelectOptions.remove(id)),
    orderOptions: on(fields, (id) =>
      story.loreFields.reorderOptions(id, shuffled(inside('lore_field_select_options', 'lore_field_id', id))),
    ),
    lore: on(scenes, (sceneId) =>
      on(entries, (loreEntryId) => story.scenesToLoreEntries.create({ sceneId, loreEntryId }))(),
    ),
    noLore: on(scenes, (sceneId) =>
      on(entries, (loreEntryId) => story.scenesToLoreEntries.remove(`${sceneId}:${loreEntryId}`))(),
    ),
  };
  const otherRecords: Record<string, Work> = {
    // Positions start at 0, so the number of labels is the place after the last one: beside one
    // label at 0, the new one gets 1.
    newLabel: () => story.labels.create({ label: word(), position: labels().length }),
    label: on(labels, (id) => story.labels.update(id, { label: word() })),
    removeLabel: on(labels, (id) => story.labels.remove(id)),
    // Uses `shuffled`, not `reordered`, so the order names all labels.
    orderLabels: () => story.labels.reorder(shuffled(labels())),
    mark: on(scenes, (sceneId) =>
      on(labels, (labelId) => story.scenesToLabels.create({ sceneId, labelId }))(),
    ),
    unmark: on(scenes, (sceneId) =>
      on(labels, (labelId) => story.scenesToLabels.remove(`${sceneId}:${labelId}`))(),
    ),
    newPrompt: () => story.prompts.create({ name: word(), type: 'chat' }),
    prompt: on(prompts, (id) => story.prompts.update(id, { name: word() })),
    copyPrompt: on(prompts, (id) => story.prompts.duplicate(id)),
    removePrompt: on(prompts, (id) => story.prompts.remove(id)),
  };

  // The parameters with which a model calls each tool. They are functions because the ids must be
  // picked just before the call, after the earlier calls of the same reply have done their work.
  const calls: Record<string, () => object | undefined> = {
    create_act: () => ({ title: word() }),
    update_act: () => ({ id: pick(acts()), title: word(), numerate: !below(2) }),
    delete_act: () => ({ id: pick(acts()), confirm: true }),
    reorder_acts: () => ({ actOrder: shuffled(acts()) }),
    create_chapter: () => ({ actId: pick(acts()), title: word() }),
    // The act is picked apart from the chapter, so it may be the chapter's own or a different one.
    update_chapter: () => ({ id: pick(chapters()), numerate: !below(2), actId: pick(acts()) }),
    delete_chapter: () => ({ id: pick(chapters()), confirm: true }),
    // The act is picked once and kept, as the order must list the chapters of that same act.
    reorder_chapters: () => {
      const actId = pick(acts());
      return { actId, chapterOrder: shuffled(chaptersIn(actId)) };
    },
    move_chapter: () => ({ chapterId: pick(chapters()), toActId: pick(acts()), toIndex: 0 }),
    create_scene: () => ({ contentText: word(), summary: word() }),
    update_scene: () => ({ id: pick(scenes()), includeInContext: !below(2) }),
    write_scene: () => ({ id: pick(scenes()), contentText: word(), summary: word() }),
    delete_scene: () => ({ id: pick(scenes()), confirm: true }),
    reorder_scenes: () => {
      const chapterId = pick(chapters());
      return { chapterId, sceneOrder: shuffled(scenesIn(chapterId)) };
    },
    // The target may be the chapter in which the scene already is, and the index is 0 or 1.
    move_scene: () => ({ sceneId: pick(scenes()), toChapterId: pick(chapters()), toIndex: below(2) }),
    create_scene_beats: () => ({ beats: [{ instruction: word() }] }),
    apply_outline_blueprint: () => ({
      mode: pick(['append', 'replace_existing']),
      structureMode: pick(['acts_chapters_scenes', 'chapters_scenes', 'scenes_only']),
      chapters: [{ title: word(), scenes: [{ subtitle: word() }, {}] }],
      confirm: true,
    }),
    // Puts one random scene into the first chapter and the others into a second. Scenes a, b and
    // c, shuffled to b, c, a, become the groups b and c, a. For a single scene the second group is
    // empty and is filtered out.
    split_scenes_into_chapters: () => {
      const [one, ...others] = shuffled(scenes());
      const buckets = [[one], others].filter((sceneIds) => sceneIds.length);
      return {
        chapters: buckets.map((sceneIds) => ({ sceneIds })),
        removeEmptyChapters: true,
        confirm: true,
      };
    },
    create_lore_entry: () => ({ name: word(), description: word() }),
    update_lore_entry: () => ({ id: pick(entries()), patch: { name: word() }, tags: { add: [word()] } }),
    delete_lore_entry: () => ({ id: pick(entries()), confirm: true }),
    create_lore_field: () => ({ name: word(), type: 'dropdown', options: [word(), word()] }),
    delete_lore_field: () => ({ id: pick(fields()), confirm: true }),
    update_lore_field: () => ({ id: pick(fields()), patch: { name: word() } }),
    create_lore_field_option: () => ({ loreFieldId: pick(fields()), label: word() }),
    update_lore_field_option: () => ({ id: pick(options()), patch: { label: word() } }),
    delete_lore_field_option: () => ({ id: pick(options()), confirm: true }),
    reorder_lore_field_options: () => {
      const loreFieldId = pick(fields());
      const optionIds = inside('lore_field_select_options', 'lore_field_id', loreFieldId);
      return { loreFieldId, optionIds: shuffled(optionIds) };
    },
    // The value is a new word whatever the type of the field, unlike in `value`, which picks an
    // existing option for a dropdown.
    set_lore_entry_details: () => ({
      entryId: pick(entries()),
      details: [{ fieldId: pick(fields()), value: word() }],
    }),
    // Changes all entries in one call, including the archived ones, as `entries` does not filter
    // them out.
    batch_update_lore_entries: () => ({
      updates: entries().map((id) => ({ id, patch: { name: word(), aiVisibility: 'always' } })),
      confirm: true,
    }),
    create_note: () => ({ contentText: word() }),
    update_note: () => ({ id: pick(notes()), favourite: !below(2) }),
    delete_notes: () => ({ id: pick(notes()), confirm: true }),
  };
  /** A reply of a model with up to six tool calls. Some of them are invalid and refused. */
  const reply = async () => {
    // All calls of a reply share this id, and the new word in it keeps replies apart.
    const undoGroupId = `chat_message:${word()}`;
    // Made anew for each reply, so known texts do not carry over from the last one, and the plugin
    // gets the tools of the latest `restart`.
    const plugin = new ChatToolsPlugin(chatTools, {
      novelId: 'novel',
      undoGroupId,
      knownTexts: new KnownTexts(),
    });
    // `below(6)` gives 0 to 5, so a reply has 1 to 6 calls.
    for (let left = 1 + below(6); left > 0; left -= 1) {
      const name = pick(Object.keys(calls));
      const parameters = calls[name]!();
      // The brackets tell a tool call from a step of the writer in `done`.
      done.push(`(${name})`);
      // `write_scene` is a second set of parameters for `update_scene`, with text instead of a
      // flag, and not the name of a tool that is called.
      const tool = name === 'write_scene' ? 'update_scene' : name;
      // Each call is awaited before the next one picks its ids. A rejected call is noted and the
      // reply goes on, so `done` then has "refused" right after the name of the tool.
      await plugin.execute({}, { tool, parameters }).catch(() => done.push('refused'));
    }
  };

  // `structure` is listed twice, so two in five of the writer's steps change the structure.
  const kinds = [structure, structure, texts, lore, otherRecords];
  return {
    done,
    below,
    pick,
    // A getter, because a plain property would still hold the first services after a restart.
    get story() {
      return story;
    },
    // Makes one reply in about eight steps, otherwise a change by the writer. The name is noted
    // before the work starts, so a step that throws is the last entry in `done`. Its error reaches
    // the caller.
    async act() {
      if (!below(8)) return reply();
      const works = pick(kinds);
      const name = pick(Object.keys(works));
      done.push(name);
      await works[name]!();
    },
    // Builds the services again on the same open database, as if the program had started anew: the
    // records stay, but what the old objects held in memory is gone. The tools are built from the
    // story and must be replaced with it.
    restart() {
      done.push('restart');
      story = buildStory(handles);
      ({ chatTools } = buildChatTools(db, story));
    },
  };
}

/** Creates the initial lore, without steps in the undo history. */
function fillLore({ sqlite }: DatabaseHandles, story: ReturnType<typeof buildStory>): void {
  // Passed to each creation through a service, so that the random steps are the first that can be
  // undone.
  const silent = { skipUndo: true };
  const [ann, tom] = ['Ann', 'Tom'].map(
    (name) => story.loreEntries.create({ novelId: 'novel', name }, silent).id,
  );
  // Relates Ann to Tom by writing the row directly, without a service, so it needs no such option.
  sqlite.prepare('insert into lore_entries_relations values (?, ?, ?)').run(ann, tom, 'lore_entry');
  story.labels.create({ label: 'Draft', position: 0 }, silent);
  story.loreFields.create({ novelId: 'novel', name: 'Age', type: 'line' }, silent);
}
