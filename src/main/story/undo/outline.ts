import type { StructureMode } from '#shared/records/novels';

/*
 * Nothing leaves an outline. Every act, chapter and scene stays where the writer has put it, and is hidden when it is deleted or when
 * its creation is undone. Of a hidden act or chapter only the heading is missing: what is still in it belongs to the heading before it,
 * or to the next one if there is none. A structure mode without acts or chapters shows a single heading of that level, and whoever
 * changes to it joins all others to that one. So no change of mode moves a scene.
 */

/** The acts, chapters and scenes that the writer sees. */
export interface Outline {
  novelId: string;
  mode: StructureMode;
  /** The acts in the novel, the chapters in each act and the scenes in each chapter. */
  contents: Record<string, string[]>;
  /** The titles of acts and chapters, and whether these are numbered. */
  headings: Record<string, Record<string, unknown>>;
}

/** A change that a step has made to the novel, an act, a chapter or a scene, so that it can be repeated in another outline. */
export interface OutlineChange {
  id: string;
  mode?: StructureMode;
  heading?: Record<string, unknown>;
  isHidden?: boolean;
  place?: Place;
  /** Whether it was made in a structure mode that did not show where it is, so that it only follows what stands before it. */
  isLoose?: boolean;
}

interface Place {
  parent: string;
  /** The ids before it there, the nearest first. Some of them may be elsewhere when the step is repeated. */
  behind: string[];
}

/** The number of things that a place names, so that a step in a long chapter needs little room in the database. */
const namedNeighbors = 20;

/** The number of levels that each structure mode shows. Of the others, a novel has a single act or chapter. */
export const shownLevels: Record<StructureMode, number> = {
  scenes_only: 1,
  chapters_scenes: 2,
  acts_chapters_scenes: 3,
};

/** The novel with all visible acts and chapters, each before those that it contains. */
function parentsIn({ novelId, contents }: Outline): string[] {
  const acts = contents[novelId]!;
  return [novelId, ...acts, ...acts.flatMap((id) => contents[id] ?? [])];
}

/**
 * Finds what has kept its order in a list, as much as possible. New scenes are added at the end, so of two neighbours that have changed
 * places, the one now first has moved.
 */
function findStaying(before: string[], after: string[]): Set<string> {
  interface Run {
    id: string;
    at: number;
    previous?: Run;
  }
  const places = new Map(before.map((id, at) => [id, at]));
  // For each length, the run of ids in their former order that ends first.
  const runs: Run[] = [];
  for (const id of after) {
    const at = places.get(id) ?? -1;
    const length = runs.findLastIndex((run) => run.at < at) + 1;
    if (at >= 0) runs[length] = { id, at, previous: runs[length - 1] };
  }
  const staying = new Set<string>();
  for (let run = runs.at(-1); run; run = run.previous) staying.add(run.id);
  return staying;
}

/** The outline that the changes of steps have made, with all that is hidden in it. */
export class WholeOutline {
  mode: StructureMode;
  private readonly contents: Outline['contents'];
  private readonly headings: Outline['headings'];
  private readonly hidden: Set<string>;
  private readonly loose: Set<string>;
  private readonly parents: Map<string, string>;

  constructor(
    private readonly novelId: string,
    stored: Partial<ReturnType<WholeOutline['toJSON']>> = {},
  ) {
    this.mode = stored.mode ?? 'acts_chapters_scenes';
    this.contents = stored.contents ?? {};
    this.headings = stored.headings ?? {};
    this.hidden = new Set(stored.hidden);
    this.loose = new Set(stored.loose);
    const lists = Object.entries(this.contents);
    this.parents = new Map(lists.flatMap(([parent, ids]) => ids.map((id) => [id, parent] as const)));
  }

  toJSON() {
    const { mode, contents, headings, hidden, loose } = this;
    return { mode, contents, headings, hidden: [...hidden], loose: [...loose] };
  }

  copy(): WholeOutline {
    return new WholeOutline(this.novelId, JSON.parse(JSON.stringify(this)));
  }

  /** The part of it that the writer sees. */
  show(): Outline {
    const { novelId, mode, headings } = this;
    const contents: Outline['contents'] = { [novelId]: [] };
    for (const act of this.gather([novelId], 1)) {
      contents[novelId]!.push(act.id);
      contents[act.id] = [];
      for (const chapter of this.gather(act.parts, 2)) {
        contents[act.id]!.push(chapter.id);
        contents[chapter.id] = this.inside(chapter.parts).filter((id) => !this.hidden.has(id));
      }
    }
    return { novelId, mode, contents, headings };
  }

  /** The acts or chapters with a visible heading, each with those that belong to it. */
  private gather(parents: string[], depth: number): { id: string; parts: string[] }[] {
    const ids = this.inside(parents);
    // Without any heading, the first scene shows its own.
    const first = ids.find((id) => !this.hidden.has(id)) ?? ids.find((id) => this.hasVisible(id));
    const shown = first ? [{ id: first, parts: [] as string[] }] : [];
    const isShown = depth > 3 - shownLevels[this.mode];
    for (const id of ids) {
      if (id !== first && isShown && !this.hidden.has(id)) shown.push({ id, parts: [] });
      shown.at(-1)?.parts.push(id);
    }
    return shown;
  }

  private inside(parents: string[]): string[] {
    return parents.flatMap((id) => this.contents[id] ?? []);
  }

  private hasVisible(id: string): boolean {
    return this.inside([id]).some((inner) => !this.hidden.has(inner) || this.hasVisible(inner));
  }

  /** Repeats a change. Of an undone step, only what it has created is here, since others may stand in it or behind it. */
  repeat({ id, mode, heading, isHidden, place, isLoose }: OutlineChange, isUndone = false): void {
    if (isUndone && (!place || this.parents.has(id))) return;
    if (mode) this.changeMode(mode);
    if (heading) this.headings[id] = { ...this.headings[id], ...heading };
    if (place) this.put(id, place);
    if (isLoose) this.loose.add(id);
    if (isHidden || isUndone) this.hidden.add(id);
    else if (isHidden === false) this.hidden.delete(id);
  }

  /** Joins all that the mode takes from view to what it still shows. */
  private changeMode(mode: StructureMode): void {
    const before = parentsIn(this.show());
    this.mode = mode;
    const { contents } = this.show();
    // An empty one has nothing to join. If the undo of its deletion has brought it back, the next mode shows it.
    for (const id of before) if (!contents[id] && this.hasVisible(id)) this.hidden.add(id);
  }

  private put(id: string, { parent, behind }: Place): void {
    const former = this.contents[this.parents.get(id) ?? ''];
    former?.splice(former.indexOf(id), 1);
    this.contents[parent] ??= [];
    const siblings = this.contents[parent];
    const near = behind.find((other) => this.parents.get(other) === parent);
    siblings.splice(near ? siblings.indexOf(near) + 1 : 0, 0, id);
    this.parents.set(id, parent);
  }

  /**
   * Finds the changes that lead from what is shown here to another outline, and makes them. Lists and headings that are the same
   * objects in both are not compared.
   */
  changeInto(to: Outline, from = this.show()): OutlineChange[] {
    const changes: OutlineChange[] = [];
    const make = (change: OutlineChange) => {
      this.repeat(change);
      changes.push(change);
    };
    const parents = parentsIn(to);
    if (from.mode !== to.mode) {
      make({ id: this.novelId, mode: to.mode });
      for (const id of parentsIn(from)) if (!parents.includes(id)) make({ id, isHidden: true });
    }
    for (const id of parents) {
      const heading = to.headings[id] ?? {};
      if (heading === from.headings[id]) continue;
      const changed = Object.entries(heading).filter(([name, value]) => this.headings[id]?.[name] !== value);
      if (changed.length) make({ id, heading: Object.fromEntries(changed) });
    }
    // An act or a chapter that was put can take other scenes along, or leave some behind. These are put then.
    if (this.approach(to, from.mode === to.mode ? from : this.show(), make))
      this.approach(to, this.show(), make);
    return changes;
  }

  /** Hides and puts what differs. Returns whether other acts or chapters can be shown now, or the same with other scenes. */
  private approach(to: Outline, from: Outline, make: (change: OutlineChange) => void): boolean {
    const parents = [...new Set([...parentsIn(to), ...parentsIn(from)])];
    const changed = parents.filter((id) => to.contents[id] !== from.contents[id]);
    const idsIn = ({ contents }: Outline) => new Set(changed.flatMap((id) => contents[id] ?? []));
    const [before, after] = [idsIn(from), idsIn(to)];
    const gone = [...before].filter((id) => !after.has(id));
    for (const id of gone) make({ id, isHidden: true });
    const moved = new Set<string>();
    for (const parent of changed) {
      const ids = to.contents[parent] ?? [];
      const staying = findStaying(from.contents[parent] ?? [], ids);
      for (const [at, id] of ids.entries()) {
        if (staying.has(id)) continue;
        moved.add(id);
        const parts = this.partsOf(id, from);
        const last = at ? this.partsOf(ids[at - 1]!, from).findLast((part) => part !== id) : undefined;
        const next = ids.slice(at).find((other) => staying.has(other));
        const place = this.placeBetween(id, parent, last, next);
        const isNew = !before.has(id);
        const state = isNew ? { isHidden: false, isLoose: place.parent !== parent } : {};
        for (const part of parts) {
          make({ id: part, ...state, place: { ...place, behind: place.behind.slice(0, namedNeighbors) } });
          place.behind.unshift(part);
        }
      }
    }
    return gone.length + moved.size > 0 && parents.some((id) => this.hidden.has(id) || moved.has(id));
  }

  placeAtEnd(id: string, parent: string): Place {
    const siblings = this.inside([parent]).filter((other) => other !== id);
    return { parent, behind: siblings.slice(-namedNeighbors).reverse() };
  }

  /** The place behind one and before another. Something stays in its own chapter if the next one is there too. */
  private placeBetween(id: string, shownIn: string, last?: string, next?: string): Place {
    const own = this.loose.has(id) ? undefined : this.parents.get(id);
    const isBeforeNext = next && (!last || this.parents.get(next) === own);
    const parent = this.parents.get((isBeforeNext ? next : last) ?? '') ?? shownIn;
    const siblings = this.inside([parent]).filter((other) => other !== id);
    let end = isBeforeNext ? siblings.indexOf(next) : siblings.indexOf(last ?? '') + 1;
    // Something that was deleted here comes back before it.
    while (!isBeforeNext && this.hidden.has(siblings[end]!)) end += 1;
    return { parent, behind: siblings.slice(0, end).reverse() };
  }

  /** An act or a chapter, and the hidden ones with a part of what it shows. */
  private partsOf(id: string, from: Outline): string[] {
    const inside = (from.contents[id] ?? []).flatMap((inner) => this.partsOf(inner, from));
    return [...new Set([id, ...inside.map((inner) => this.parents.get(inner)!)])];
  }
}
