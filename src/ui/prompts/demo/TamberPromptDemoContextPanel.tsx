/*
 * Lists what a template can refer to: first the values of `context` as indented JSON, then the
 * functions with their signatures and descriptions. Both lists are derived from the props each
 * time the panel is drawn, so it follows a changed context without any state of its own.
 */
import { Box, Card, Typography } from '@mui/material';
import { TemplateObject, type TemplateRecord } from '#shared/prompts/language/index';
import { useTexts } from '../../i18n/use-texts';
import type { TamberPromptEditorSchema } from '../language/schema';

interface TamberPromptDemoContextPanelProps {
  schema: TamberPromptEditorSchema;
  context: TemplateRecord;
}

/** The data and functions that the templates on this page can use. */
export function TamberPromptDemoContextPanel({ schema, context }: TamberPromptDemoContextPanelProps) {
  const text = useTexts('system.tamberPromptDemo');
  // Instances of `TemplateObject` are left out, and everything else is printed by name. A context
  // of `{ title: 'A' }` gives the line `title: "A"`.
  const data = Object.entries(context).filter(([, value]) => !(value instanceof TemplateObject));
  // The schema's functions come first, then two that are described here. The labels serve as React
  // keys below, so they have to differ from one another.
  const functions = [
    ...schema.functions,
    { label: 'include', info: '(name: string)', detail: text('includePrompt') },
    { label: 'wordCount', info: '(text: string)', detail: text('countWords') },
  ];
  return (
    <Card
      variant="outlined"
      role="region"
      aria-label={text('liveContextData')}
      // With the focus, the panel can be scrolled by keyboard.
      tabIndex={0}
      sx={{ p: 2, flex: '1 1 30%', minHeight: '30%', overflow: 'auto' }}
    >
      <Typography variant="subtitle2" component="h2" gutterBottom>
        {text('liveContextData')}
      </Typography>
      {data.map(([name, value]) => (
        <Box key={name} component="pre" sx={{ m: 0, fontSize: '0.8125rem', whiteSpace: 'pre-wrap' }}>
          {`${name}: ${JSON.stringify(value, null, 2)}`}
        </Box>
      ))}
      <Typography variant="subtitle2" component="h2" sx={{ mt: 2 }} gutterBottom>
        {text('availableFunctions')}
      </Typography>
      {functions.map(({ label, info, detail }) => (
        <Box key={label} sx={{ mb: 1 }}>
          <code>{label}</code> <em>{info}</em>
          <Typography variant="body2" color="text.secondary">
            {detail}
          </Typography>
        </Box>
      ))}
    </Card>
  );
}
