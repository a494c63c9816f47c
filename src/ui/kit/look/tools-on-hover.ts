type Sheet = Record<string, Record<string, string | number>>;

/**
 * The tools of each part show only while the writer is there, with the mouse or by keys, or has a menu of theirs open.
 * By part: what shows in it then.
 */
export const toolsWhereAttended = (toolsOfParts: Record<string, string>): Sheet =>
  Object.fromEntries(
    Object.entries(toolsOfParts).flatMap(([part, tools]) => [
      [`& :is(${part}) :is(${tools})`, { transition: 'opacity 120ms' }],
      [
        `& :is(${part}):not(:hover, :focus-within) :is(${tools}):not([aria-expanded="true"], :has([aria-expanded="true"]))`,
        { opacity: 0 },
      ],
    ]),
  );
