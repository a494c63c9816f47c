/*
 * Holds the sample values, the description of them for the editor, and the templates that the demo
 * page starts with. The context is what a template reads while it is rendered, whereas the schema
 * describes the same names to the editor.
 */
import { TemplateObject, type TemplateRecord } from '#shared/prompts/language/index';
import type { TamberPromptEditorSchema } from '../language/schema';

/**
 * Also read by getUserStatus below: the id 123 gives "active", another number such as 7 gives
 * "inactive". The comparison is strict, so the text "123" gives "inactive" too.
 */
const user = { id: 123, name: 'Olena', isAdmin: true };

/** The sample data for the templates. */
export const tamberPromptDemoContext = {
  user,
  message: 'This is a live preview from within Tamberlyn.',
  getUserStatus: new TemplateObject({ call: (id) => (id === user.id ? 'active' : 'inactive') }),
  toJson: new TemplateObject({ call: (data) => JSON.stringify(data, null, 2) }),
} satisfies TemplateRecord;

/**
 * Written by hand beside the context. A variable or function that is added, renamed or removed
 * there needs the same change here.
 */
export const tamberPromptDemoSchema: TamberPromptEditorSchema = {
  variables: { user: { id: 'value', name: 'value', isAdmin: 'value' }, message: 'value' },
  listsVariables: true,
  functions: [
    {
      label: 'getUserStatus',
      type: 'function',
      info: '(userId: number)',
      detail: 'Returns the active status of a user.',
    },
    { label: 'toJson', type: 'function', info: '(data: any)', detail: 'Converts any data to a JSON string.' },
  ],
};

/** The main template includes the other two by their names. */
export const tamberPromptDemoTemplates = {
  main: `{! Main Template !}
{include("Greeting")}

This is the main body of the template. Your message is: {message}

{#if user.isAdmin}
  User Status: {getUserStatus(user.id)}
{#endif}

{include("Closing")}
`,
  Greeting: 'Hello {user.name}!',
  Closing: `Thank you for using TamberPrompt.
{! This is from the closing prompt !}`,
};
