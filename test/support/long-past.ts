import { join } from 'node:path';
import { openDatabase } from '../../src/main/storage/database';
import { longNovel, storeLongNovel } from './long-novel';

/**
 * Creates a database like that of ten years of work: thirteen long novels, with earlier versions of each text and a
 * step of the undo history for each version.
 */
export function storeLongPast(dataDir: string, versionsOfEach: number): void {
  storeLongNovel(dataDir);
  const { sqlite } = openDatabase(join(dataDir, 'app.db'));
  sqlite.transaction(() => {
    for (let novel = 2; novel <= 13; novel += 1) {
      const copy = (id: string) => `'${novel}-' || ${id}`;
      sqlite.exec(`
        insert into novels (id, title, tense, language, created_at, updated_at)
          select ${copy('id')}, title || ' ${novel}', tense, language, created_at, updated_at
          from novels where id = '${longNovel.id}';
        insert into acts (id, title, novel_id, position, created_at, updated_at)
          select ${copy('id')}, title, ${copy('novel_id')}, position, created_at, updated_at
          from acts where novel_id = '${longNovel.id}';
        insert into chapters (id, title, act_id, position, created_at, updated_at)
          select ${copy('id')}, title, ${copy('act_id')}, position, created_at, updated_at
          from chapters where id like 'chapter-%';
        insert into scenes (id, chapter_id, content, position, created_at, updated_at)
          select ${copy('id')}, ${copy('chapter_id')}, content, position, created_at, updated_at
          from scenes where id like 'scene-%'`);
    }
    const insert = sqlite.prepare(`
      insert into scene_revisions (id, scene_id, novel_id, content_json, content_text, content_hash, created_at, updated_at)
        select scenes.id || ' ' || :version, scenes.id, novel_id, content, content, scenes.id || :version, :date, :date
        from scenes join chapters on chapters.id = chapter_id join acts on acts.id = act_id`);
    for (let version = 1; version <= versionsOfEach; version += 1) {
      const date = new Date(Date.UTC(2016, 0, 1) + version * 86_400_000).toISOString();
      insert.run({ version, date });
    }
    sqlite.exec(`
      insert into undo_history (id, entity_type, entity_id, novel_id, action_type, created_at, updated_at)
        select id, 'scene', scene_id, novel_id, 'scene.summary', created_at, updated_at from scene_revisions;
      insert into undo_rows (step_id, table_name, row_key, before_json, after_json)
        select id, 'scenes', json_array(scene_id), '{"summary":"Before"}', '{"summary":"After"}' from scene_revisions`);
  })();
  sqlite.close();
}
