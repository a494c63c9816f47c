/*
 * Lays out a small playground: an editor for the main template with its result below it, and
 * beside them the sample data and editors for the two included templates. The texts live in one
 * state object with an entry for each template name. An edit replaces that object, and the hook at
 * the end then renders the main template again and hands back either its text or an error message.
 * Nothing is stored, so the samples return when the page is mounted anew.
 */
import { Box, Card, Typography } from '@mui/material';
import { visuallyHidden } from '@mui/utils';
import { useEffect, useState } from 'react';
import { Template } from '#shared/prompts/language/index';
import { useTexts } from '../../i18n/use-texts';
import { TemplateEditor } from '../editor/TemplateEditor';
import { tamberPromptDemoContext, tamberPromptDemoSchema, tamberPromptDemoTemplates } from './demo-data';
import { TamberPromptDemoContextPanel } from './TamberPromptDemoContextPanel';

type Templates = typeof tamberPromptDemoTemplates;

const full = { height: '100%', minHeight: '100%' };
const short = { height: '150px', minHeight: '150px' };

/** A page for trying out the template language with sample data. */
export function TamberPromptDemoPage() {
  const translate = useTexts();
  const [templates, setTemplates] = useState(tamberPromptDemoTemplates);
  const output = useRenderedTemplate(templates);
  // Builds an editor for one entry of the state. The change goes through the updater form of the
  // setter, which merges the text into the newest state, so edits in two editors before the next
  // render do not overwrite each other.
  const editor = (name: keyof Templates, label: string, height: typeof full | typeof short) => (
    <TemplateEditor
      value={templates[name]}
      onChange={(text) => setTemplates((all) => ({ ...all, [name]: text }))}
      schema={tamberPromptDemoSchema}
      label={label}
      height={height}
    />
  );
  return (
    <Box
      sx={{ display: 'grid', gridTemplateColumns: '7fr 5fr', gap: 2, height: 'calc(100vh - 120px)', pt: 2 }}
    >
      <Typography component="h1" sx={visuallyHidden}>
        TamberPrompt
      </Typography>
      <Box sx={{ display: 'grid', gridTemplateRows: '1fr 1fr', gap: 2, minHeight: 0, minWidth: 0 }}>
        <Box sx={{ minHeight: 0, '& > *': { height: 1 } }}>{editor('main', 'TamberPrompt', full)}</Box>
        <Card variant="outlined" tabIndex={0} sx={{ p: 2, overflow: 'auto' }}>
          <Typography
            component="pre"
            variant="body2"
            role="status"
            color={output.isError ? 'error' : undefined}
            sx={{ m: 0, fontFamily: 'monospace', whiteSpace: 'pre-wrap', userSelect: 'text' }}
          >
            {output.isError ? `${translate('system.tamberPromptDemo.error')}: ${output.text}` : output.text}
          </Typography>
        </Card>
      </Box>
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 2, minHeight: 0, minWidth: 0 }}>
        <TamberPromptDemoContextPanel schema={tamberPromptDemoSchema} context={tamberPromptDemoContext} />
        {(['Greeting', 'Closing'] as const).map((name) => {
          const title = `${translate('system.tamberPromptDemo.includedPrompt')}: "${name}"`;
          return (
            <section key={name}>
              <Typography variant="subtitle2" component="h2" gutterBottom>
                {title}
              </Typography>
              <Box sx={short}>{editor(name, title, short)}</Box>
            </section>
          );
        })}
      </Box>
    </Box>
  );
}

/** Renders the main template again after each change. */
function useRenderedTemplate({ main, Greeting, Closing }: Templates) {
  // Text and error flag are set together, so an error message is never shown in the colour of a
  // normal result.
  const [output, setOutput] = useState({ text: '', isError: false });
  useEffect(() => {
    // Belongs to a single run of the effect. When the writer types "a" and then "b", the cleanup
    // of the first run clears its flag before the second run starts, so a late result for "a" is
    // dropped.
    let isNewest = true;
    const included = new Map(Object.entries({ Greeting, Closing }));
    // Gives undefined for a name other than "Greeting" or "Closing".
    const promptResolver = (name: string) => included.get(name);
    // The function is async so that an exception thrown by the constructor also becomes a
    // rejection, which the catch below turns into output.
    const render = async () => new Template(main).renderAsync(tamberPromptDemoContext, { promptResolver });
    render()
      .then((text) => ({ text, isError: false }))
      .catch((error: Error) => ({ text: error.message, isError: true }))
      .then((rendered) => isNewest && setOutput(rendered));
    return () => {
      isNewest = false;
    };
  }, [main, Greeting, Closing]);
  return output;
}
