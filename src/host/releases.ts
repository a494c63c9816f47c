import { isJsonObject } from '#shared/json-object';

/** A release in the update feed. All texts come from outside and are not trusted. */
export interface ReleaseInfo {
  url: string | null;
  version: string | null;
  name: string | null;
  notes: string | null;
  pubDate: string | null;
  /** The notes of every release newer than the running one. */
  combinedNotes: string | null;
}

type Entry = Record<string, unknown>;

const toText = (value: unknown) => (typeof value === 'string' ? value : null);

/** 1 when `a` is newer, -1 when it is older. Only the numbers between the dots count. */
export function compareVersions(a: string, b: string): 1 | 0 | -1 {
  const [one, other] = [a, b].map((version) =>
    version.split('.').map((part) => Number(/^\d+/.exec(part)?.[0] ?? 0)),
  ) as [number[], number[]];
  for (let index = 0; index < Math.max(one.length, other.length); index += 1) {
    const difference = (one[index] ?? 0) - (other[index] ?? 0);
    if (difference) return difference > 0 ? 1 : -1;
  }
  return 0;
}

/** Reads the update feed: one release, whose version may be its name, or a list of releases. */
export function parseReleaseInfo(content: unknown, runningVersion: string): ReleaseInfo | null {
  if (!isJsonObject(content)) return null;
  if ('url' in content) {
    const version = toText(content.version) ?? toText(content.name);
    return { ...readRelease(content), version, combinedNotes: toText(content.notes) };
  }
  if (!Array.isArray(content.releases)) return null;
  const releases = content.releases
    .filter(isJsonObject)
    .map((entry) => (isJsonObject(entry.updateTo) ? entry.updateTo : entry));
  const newest = chooseNewest(releases);
  return newest && { ...readRelease(newest), combinedNotes: combineNotes(releases, runningVersion) };
}

function readRelease(entry: Entry) {
  return {
    url: toText(entry.url),
    version: toText(entry.version),
    name: toText(entry.name),
    notes: toText(entry.notes),
    pubDate: toText(entry.pub_date) ?? toText(entry.pubDate),
  };
}

/** The release with the highest version, the last one among equals. Without any versions it is the first entry. */
function chooseNewest(releases: Entry[]): Entry | null {
  const versioned = releases.filter(({ version }) => typeof version === 'string');
  const newer = (chosen: Entry, entry: Entry) =>
    compareVersions(entry.version as string, chosen.version as string) >= 0 ? entry : chosen;
  return versioned.length > 0 ? versioned.reduce(newer) : (releases[0] ?? null);
}

function combineNotes(releases: Entry[], runningVersion: string): string | null {
  const newer = releases.flatMap(({ version, notes }) =>
    typeof version === 'string' && typeof notes === 'string' && compareVersions(version, runningVersion) > 0
      ? [{ version, notes }]
      : [],
  );
  if (newer.length === 0) return null;
  return newer
    .sort((one, other) => compareVersions(one.version, other.version))
    .map(({ version, notes }) => `v${version}\n${notes.trim()}`)
    .join('\n\n');
}
