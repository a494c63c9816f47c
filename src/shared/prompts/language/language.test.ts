/*
 * Checks the template language through `Template`, from reading the syntax to the rendered text.
 * The first group fixes what templates render to and the exact errors they give. The second takes
 * templates from other people: they must stay within the limits, reach only the offered members,
 * and fail with a readable message whatever they contain. Both groups draw on the same `context`
 * and `components`, mostly through `render`.
 */
import { describe, expect, test } from 'vitest';
import { type RenderOptions, Template, TemplateObject, type TemplateRecord } from './index';

/**
 * `autoInvoke` lets `{scene.summary}` work without brackets, because the evaluator calls the
 * object where its value is used. A callee is left alone, so `{scene.summary("it")}` still passes
 * its argument.
 */
const summary = new TemplateObject({
  call: (of) => (of === undefined ? 'She comes.' : `Of ${String(of)}.`),
  text: () => 'She comes.',
  autoInvoke: true,
});
const scene = new TemplateObject({
  members: { summary: () => summary, previous: () => null, title: async () => 'Arrival' },
  // This text is a promise, so `{scene}` needs `renderAsync`.
  text: async () => '<scene/>',
});
/**
 * `wordCount` is a plain text here and hides the built-in function, since the evaluator asks the
 * context first. `language` is offered but undefined, which renders as nothing even in strict
 * mode.
 */
const context: TemplateRecord = {
  scene,
  novel: { title: 'Salt & Silt', tags: ['sea', null, 'storm'], language: undefined },
  greet: new TemplateObject({ call: (name) => `Hello ${String(name)}` }),
  empty: '',
  nothing: null,
  zero: 0,
  later: Promise.resolve('later'),
  wordCount: 'hidden',
};
/**
 * `Style` sets `mood` and reads `tone`, which shows that locals pass both ways between a template
 * and its components. `Loop` and `Again` include each other. `Broken` fails only when it is
 * included, because a component is parsed at that moment.
 */
const components: Record<string, string> = {
  Style: '{local("mood", "dark")}Write {local("tone")}.',
  Loop: 'a{include("Again")}',
  Again: '{include("Loop")}',
  Broken: '{#if x}',
};
/**
 * Without `hasOwn`, `{include("constructor")}` would find a member of `Object.prototype` instead
 * of nothing.
 */
const promptResolver = (name: string) => (Object.hasOwn(components, name) ? components[name] : undefined);

/**
 * Strict unless the options say otherwise, since the evaluator takes a missing `strict` as true.
 */
function render(template: string, options: RenderOptions = {}) {
  return new Template(template).renderAsync(context, { promptResolver, ...options });
}
const renderLeniently = (template: string) => render(template, { strict: false, nullSafeMemberAccess: true });

describe('a template', () => {
  // `+` joins texts even for numbers, so `1 + 2` is '12'. Text after a complete expression is
  // ignored, hence the three equal titles. `{greet}` is called without arguments, so its `name` is
  // undefined. `local` stores the object and not its text, which is why `local("s")` can still be
  // called with "it".
  test.each([
    ['', ''],
    ['no tags', 'no tags'],
    ['a } b !} c {#else} {#endif} {#elseif x}', 'a } b !} c {#else} {#endif} {#elseif x}'],
    ['a{! a note !}b{!!}', 'ab'],
    ['{novel.title} {later} {scene.title} {scene}', 'Salt & Silt later Arrival <scene/>'],
    ['{novel.tags}', 'sea,,storm'],
    ["{ 1 + 2 } {1 is 1} {1 is '1'} {1 + 2 is '12'} {'a' is 1 + 2}", '12 true false true false2'],
    ['{novel.title novel}{novel.title, 1}{novel.title)}', 'Salt & Silt'.repeat(3)],
    ['{"a}b', 'ab'],
    ['{novel\n.title}', 'Salt & Silt'],
    ['{nothing}{novel.language}{novel.missing}', ''],
    [
      '{greet} {greet("Ann")} {scene.summary} {scene.summary(scene.title)}',
      'Hello undefined Hello Ann She comes. Of Arrival.',
    ],
    ['{"Now: " + scene.summary + nothing}', 'Now: She comes.'],
    ['{local("s", scene.summary)}{local("s")} {local("s")("it")}', 'She comes. Of it.'],
    [
      '{local("tone", "well")}{include("Style")}{include("Style")} {local("mood")}',
      'Write well.Write well. dark',
    ],
  ])('%j renders %j', async (template, text) => {
    expect(await render(template)).toBe(text);
  });

  // Truth is that of JavaScript: 0, '' and null are false, while the text "0" and a list are true.
  // After the first `{#else}` of a condition another one is plain text.
  test.each([
    ['{#if zero}a{#else}b{#endif}', 'b'],
    ['{#if empty}a{#elseif "0"}b{#else}c{#endif}', 'b'],
    ['{#if nothing}a{#elseif zero}b{#endif}', ''],
    ['{#if novel.tags}{#if scene.summary is "She comes."}x{#endif}{#endif}', 'x'],
    ['{#ifzero}a{#else}b{#else}c{#endif}', 'b{#else}c'],
  ])('%j chooses %j', async (template, text) => {
    expect(await render(template)).toBe(text);
  });

  // `and()` is true and `or()` false, as `every` and `some` answer for an empty list.
  // `isGreaterThan("5", 3)` is false because both values must be numbers. `removeWhitespace` trims
  // the joined text only at its ends, so the two spaces inside `a  b` stay.
  test.each([
    ['{lowercase("Її ABC")}{lowercase(1)}', 'її abc'],
    ['{removeWhitespace("  a ", " b  ")}|{removeWhitespace(scene, " ")}', 'a  b|<scene/>'],
    ['{and()} {or()} {not()} {and(1, "a")} {or(zero, empty)}', 'true false true true false'],
    ['{isEqual(scene, scene)} {isEqual(1, "1")}', 'true false'],
    [
      '{isGreaterThan(2, 1)} {isGreaterThan("5", 3)} {isLessThan(1, 2)} {isLessOrEqual(2, 2)} {isGreaterOrEqual(1, 2)}',
      'true false true true false',
    ],
    ['{ifs(zero, "a")}|{ifs(zero, "a", "b")}|{ifs(1, "a", 1, "b")}|{ifs()}', '|b|a|'],
    ['{wordCount}', 'hidden'],
  ])('%j evaluates to %j', async (template, text) => {
    expect(await render(template)).toBe(text);
  });

  // Unknown tags are rebuilt from the syntax tree, so `{ f( 'a' ,1) }` comes back with other
  // quotes and spaces. `{x.title}` is empty, since null-safe access yields null, which counts as a
  // known value. `isEqual(x, y)` is true because arguments without a value are dropped, which
  // leaves both parameters undefined.
  test.each([
    ["{x} { f( 'a' ,1) } {x.title} {isEqual(x, y)}", '{x} {f("a", 1)}  true'],
    ['{novel.foo} {novel.foo(1)} {novel.title(1)}', '{novel.foo} {novel.foo(1)} {novel.title(1)}'],
    ['{include("Nobody")}{nothing}', ''],
  ])('%j without strict mode leaves unknown names: %j', async (template, text) => {
    expect(await renderLeniently(template)).toBe(text);
  });

  test.each([
    ['{x}', "Variable or function 'x' not found in the context."],
    ['{novel.foo(1)}', "Function 'novel.foo' not found in the context."],
    ['{novel.title(1)}', "'novel.title' is not a function."],
    ['{scene.previous.title}', "Cannot access property 'title' of a null or undefined value."],
    ['{include("Nobody")}', "Included prompt 'Nobody' not found."],
    ['{include("Loop")}', "Recursive inclusion of prompt 'Loop' detected."],
    ['{include("Broken")}', "Unclosed if statement, expected '{#endif}' but found end of template"],
    [
      '{include(empty)}',
      `The 'include' function requires a single string literal argument (e.g., include("PromptName")).`,
    ],
    ['{local()}', "The 'local' function requires 1 or 2 arguments."],
    ['{local(empty)}', "The first argument of 'local' must be a string literal key."],
  ])('%j fails: %s', async (template, message) => {
    // An Error as the expected value compares the whole message; a string would accept any message
    // that contains it.
    await expect(render(template)).rejects.toThrow(new Error(message));
  });

  // These fail in the constructor, before any context is involved. The letters of `{сцена}` are
  // all Cyrillic, even the first, which looks like a Latin c, and names take only ASCII letters.
  test.each([
    ['{! a {b} !}', 'Unclosed comment'],
    ['{#if x}a', "Unclosed if statement, expected '{#endif}' but found end of template"],
    ['{}', 'Missing expression.'],
    ['{#if }a{#endif}', 'Missing if condition.'],
    ['{#if a}{#elseif}{#endif}', 'Missing elseif condition.'],
    ['{a', "Unclosed tag for expression, expected '}'."],
    ['{#if a {b}', "Unclosed tag for if condition, expected '}'."],
    ['{#x}', 'Invalid expression: ExpressionLexer: Unexpected character: #'],
    ['{сцена}', 'Invalid expression: ExpressionLexer: Unexpected character: с'],
    ['{"a\nb"}', 'Invalid expression: ExpressionLexer: String literals cannot contain newlines.'],
    [
      '{a +}',
      'Invalid expression: Unexpected end of expression. Expected a value, variable, or function call.',
    ],
    ['{(a)}', "Invalid expression: Unexpected token: '('"],
    ['{f(a,)}', "Invalid expression: Unexpected token: ')'"],
    ['{1.5}', "Invalid expression: Expected an identifier, but got '5'"],
    ['{a.}', "Invalid expression: Expected an identifier, but got ''"],
    ['{f(a}', "Invalid expression: Expected ')' or ',' in function call."],
  ])('%j cannot be read: %s', (template, message) => {
    expect(() => new Template(template)).toThrow(new Error(message));
  });

  test('can be rendered synchronously without asynchronous values', () => {
    expect(new Template('{a}{#if b}{c}{#endif}').render({ a: 1, b: 'x', c: ['y'] })).toBe('1y');
    // The synchronous way advances the evaluation once and throws if it stops at a promise.
    expect(() => new Template('{scene}').render(context)).toThrow('renderAsync');
  });
});

describe('a template from a stranger', () => {
  // Each of the 40 tags doubles the stored text, so 2 characters would grow to 2^41, over two
  // trillion, from a template of about 1500.
  const doubled = `{local("a", "ab")}${'{local("a", local("a") + local("a"))}'.repeat(40)}`;
  // Each component includes the next one twice, which makes 2^40 includes at the last level. No
  // component contains itself, so the check for recursion does not end this.
  const bushy = Object.fromEntries(
    Array.from({ length: 40 }, (_, depth) => [`C${depth}`, `{include("C${depth + 1}")}`.repeat(2)]),
  );

  // A tag with 900 operators is within the limit of 1000 for one expression, so fifty of them have
  // to be stopped by a limit for the whole template.
  test.each([
    ['doubles a text', doubled, 'The template makes too much text.'],
    ['includes ever more', '{include("C0")}', 'The template takes too many steps.'],
    ['adds without end', `{${'1 + '.repeat(50_000)}1}`, 'Invalid expression: The expression is too long.'],
    ['calls inside calls', `{${'not('.repeat(50_000)}}`, 'Invalid expression: The expression is too long.'],
    ['tags without end', '{a}'.repeat(50_000), 'The template has too many tags.'],
    ['long tags without end', `{${'a + '.repeat(900)}a}`.repeat(50), 'The template has too many tags.'],
    [
      'has nested conditions without end',
      '{#if 1}'.repeat(50_000),
      'Too many if statements inside each other.',
    ],
    [
      'has alternatives without end',
      `{#if 0}${'{#elseif 0}'.repeat(50_000)}{#endif}`,
      'Too many if statements inside each other.',
    ],
  ])('that %s fails with an error', async (_, template, message) => {
    // The async function turns an error thrown by the constructor into a rejection too, so one
    // expectation covers parsing and rendering.
    const rendered = (async () =>
      new Template(template).renderAsync({}, { promptResolver: (name) => bushy[name] ?? '' }))();
    await expect(rendered).rejects.toThrow(message);
  });

  test('cannot keep many copies of a long text', async () => {
    // Thirty texts of a million characters are kept under different keys, so the limit has to add
    // them up. The `+ ""` makes a text of the object, which `local` would otherwise store as it
    // is.
    const novel = new TemplateObject({ text: () => 'x'.repeat(1_000_000) });
    const copies = Array.from({ length: 30 }, (_, copy) => `{local("${copy}", novel + "")}`).join('');
    await expect(new Template(copies).renderAsync({ novel })).rejects.toThrow(
      'The template makes too much text.',
    );
  });

  test('may go as deep as the language allows', async () => {
    // 999 operators are one below the limit, and the condition around them is the innermost of
    // 500. Since `a` is a promise, the evaluation also has to pause and resume at that depth.
    const sum = `${'a + '.repeat(999)}a`;
    const template = `${'{#if a}'.repeat(499)}{#if ${sum}}{${sum}}{#endif}${'{#endif}'.repeat(499)}`;
    expect(await new Template(template).renderAsync({ a: Promise.resolve('x') })).toBe('x'.repeat(1000));
  });

  test('pauses for other work while it is rendered', async () => {
    let turns = 0;
    const slow = new TemplateObject({
      call: () => {
        // Keeps the thread busy for about 4 ms, so twenty calls take some 80 ms and leave room for
        // several pauses.
        const end = Date.now() + 4;
        while (Date.now() < end);
        return '.';
      },
    });
    await new Template('{slow()}'.repeat(20)).renderAsync({ slow }, { nextTurn: async () => turns++ });
    expect(turns).toBeGreaterThan(2);
  });

  // A value on the prototypes that a template must never reach.
  const outside = 'OUTSIDE';
  // Records, functions, texts and lists inherit from these, so a lookup that goes beyond own
  // members would find `leak`.
  const traps = [Object.prototype, Function.prototype, String.prototype, Array.prototype] as object[];

  async function renderInTrap(template: string, options: RenderOptions) {
    // A property defined this way is not enumerable, so loops over keys do not meet it, and
    // `configurable` allows it to be deleted again.
    for (const trap of traps) Object.defineProperty(trap, 'leak', { value: outside, configurable: true });
    try {
      // Without `await` the `finally` block would remove the traps before the render has finished.
      return await render(template, options);
    } finally {
      for (const trap of traps) Reflect.deleteProperty(trap, 'leak');
    }
  }

  // Covers the kinds of values a template can hold. `local("a")` was never set, so it stands for
  // undefined.
  const owners = [
    'scene',
    'novel',
    'novel.tags',
    'novel.title',
    'greet',
    'scene.summary',
    'wordCount',
    '"text"',
    '1',
    'local("a")',
  ];
  // Mostly names that JavaScript gives its own objects and functions, plus `leak`, which the traps
  // define.
  const hidden = [
    'constructor',
    '__proto__',
    'prototype',
    'call',
    'apply',
    'bind',
    'toString',
    'valueOf',
    'leak',
    'definition',
    'members',
    'then',
    'length',
    '__defineGetter__',
    'caller',
  ];

  test('reaches nothing but the offered members', async () => {
    for (const name of hidden) {
      expect(await renderLeniently(`{${name}}`)).toBe(`{${name}}`);
      for (const owner of owners) {
        for (const path of [
          `${owner}.${name}`,
          `${owner}.${name}()`,
          `${owner}.${name}.constructor("return process")()`,
        ]) {
          const text = await renderInTrap(`{${path}}`, { strict: false, nullSafeMemberAccess: true });
          // Empty is right where null-safe access gave null, as for a member of the unset local.
          // Otherwise the tag must come back as written. The second argument names the path if the
          // check fails.
          expect(['', `{${path}}`], path).toContain(text);
        }
      }
    }
  });

  // `local("__proto__", scene)` makes an ordinary entry, because locals are kept in a Map.
  test.each([
    '{greet.constructor("return process.env")()}',
    '{"".constructor.fromCharCode(65)}',
    '{local("__proto__", scene)}{local("__proto__").constructor}',
    '{include("__proto__")}{include("constructor")}',
    '{novel.tags.map(greet)}{novel.tags.constructor.from(novel)}',
    '{this}{globalThis}{process}{require("fs")}{import("fs")}{eval("1")}{arguments}',
    '{scene.summary.call(scene)}{scene.summary.bind(scene)()}',
    '{scene.read("summary")}{scene.has("summary")}{scene.isCallable}',
    '{and.constructor}{ifs(1, and).constructor}{not.apply(not)}',
  ])('gets nothing by %j', async (template) => {
    const text = await renderInTrap(template, { strict: false, nullSafeMemberAccess: true });
    // Tags that came back as written are cut out, so what remains is what the template really
    // produced.
    expect(text.replaceAll(/\{[^}]*\}/g, '')).toBe('');
  });

  test('either renders or fails with a readable message, for random templates', async () => {
    // The fixed seed gives the same 4000 templates in every run, so a failure can be repeated.
    const random = numbersFrom(20260101);
    const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!;
    const names = [
      ...Object.keys(context),
      ...hidden,
      'include',
      'local',
      'and',
      'ifs',
      'x',
      'title',
      'summary',
    ];
    // Loose pieces of syntax, which are joined at random to reach the parser's errors.
    const scraps = [
      '{',
      '}',
      '{#if ',
      '{#elseif ',
      '{#else}',
      '{#endif}',
      '{!',
      '!}',
      '(',
      ')',
      ',',
      '.',
      '+',
      ' is ',
      '"',
      "'",
      '\n',
      ' ',
      '7',
      'text',
    ];
    const expression = (depth: number): string => {
      const inner = () => expression(depth - 1);
      // The forms are functions so that only the chosen one is built. Building all of them would
      // follow every branch down to depth 0.
      const forms = [
        () => pick(names),
        () => `"${pick([...names, ...Object.keys(components)])}"`,
        () => `${inner()}.${pick(names)}`,
        () => `${inner()}(${Array.from({ length: Math.floor(random() * 4) }, inner).join(', ')})`,
        () => `${inner()} ${pick(['+', 'is'])} ${inner()}`,
      ];
      return depth ? pick(forms)() : pick(names);
    };
    const statement = (depth: number): string => {
      const forms = [
        () => `{${expression(4)}}`,
        () => `{#if ${expression(3)}}${statement(depth - 1)}{#else}${statement(depth - 1)}{#endif}`,
        () => Array.from({ length: 12 }, () => pick([...scraps, ...names])).join(''),
      ];
      return depth ? pick(forms)() : pick(names);
    };
    // The limits on steps, text and tags are not listed, so a random template that met one would
    // fail the test.
    const known =
      /^(Invalid |Missing |Unclosed |Variable or function |Function |Cannot access |Included |Recursive |The '(include|local)' function |The first argument |'.*' is not a function)/s;
    let rendered = 0;
    for (let count = 0; count < 4000; count++) {
      const template = Array.from({ length: 3 }, () => statement(2)).join('');
      // The remainders by 2 and 3 go through all four combinations of the options.
      const options = { strict: count % 2 === 0, nullSafeMemberAccess: count % 3 === 0 };
      try {
        // `native code` and `[object` would show that JavaScript itself had turned a function or
        // an object into text.
        expect(await renderInTrap(template, options), template).not.toMatch(/OUTSIDE|native code|\[object/);
        rendered++;
      } catch (error) {
        // `instanceof` would also accept a TypeError from inside the evaluator. A failed
        // expectation from the `try` block lands here too and is no plain Error, so it still fails
        // the test.
        expect((error as Error).constructor, template).toBe(Error);
        expect((error as Error).message, template).toMatch(known);
      }
    }
    // If nearly all templates failed, the check of rendered texts would prove little.
    expect(rendered).toBeGreaterThan(500);
  });
});

/** Pseudo-random numbers between 0 and 1, the same in every run. */
function numbersFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // `Math.imul` keeps the low 32 bits exact, where a plain product could exceed 2^53 and be
    // rounded. `>>> 0` makes the sum unsigned, so the quotient below is at least 0 and less than
    // 1, and `pick` stays inside its list.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return state / 2 ** 32;
  };
}
