type Sheet = Record<string, Record<string, string | number>>;

/**
 * Hides the tools of a part of the page until it has the pointer or the focus. An open menu keeps its tool visible. The
 * keys are the selectors of the parts, the values those of their tools.
 */
export const toolsOnHover = (toolsOfParts: Record<string, string>): Sheet =>
  Object.fromEntries(
    Object.entries(toolsOfParts).flatMap(([part, tools]) => [
      [`& :is(${part}) :is(${tools})`, { transition: 'opacity 120ms' }],
      [
        `& :is(${part}):not(:hover, :focus-within) :is(${tools}):not([aria-expanded="true"], :has([aria-expanded="true"]))`,
        { opacity: 0 },
      ],
    ]),
  );
