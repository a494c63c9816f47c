/*
 * Lays out what a beat needs before its prose is written: an error of the last run, the prompt
 * inputs, warnings, the prompt selector and the context estimate. Its state comes from the `beat`
 * object, so the inline fields, the warnings and the dialog share the same input values. The text
 * of the beat is read in two small child components instead of the form, which keeps typing from
 * rendering all of it. The warnings also read the open novel and the lore entries around the
 * scene.
 */
import WarningAmber from '@mui/icons-material/WarningAmber';
import { Alert, Box, Button } from '@mui/material';
import { useMemo, useRef } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { Tooltip } from '../../kit/look/Tooltip';
import { useStore } from '../../kit/store';
import { announce } from '../../kit/window-events';
import { useOpenNovel } from '../../novel/NovelEditorProvider';
import { useSceneSurroundings } from '../../novel/SceneSurroundings';
import { PromptInputsInline } from '../../prompts/choices/PromptInputsInline';
import { PromptSelector } from '../../prompts/choices/PromptSelector';
import { PromptTweakerDialog } from '../../prompts/choices/PromptTweakerDialog';
import { BeatContextBadge } from './BeatContextBadge';
import { useBeatText } from './beat-text';
import { warningsOf } from './beat-warnings';
import { useContextEstimate } from './context-estimate';
import { useOnScreen } from './near-screen';
import type { Beat } from './use-beat';

/** The prompt, model and inputs of a beat, and the button that starts the writing. */
export function BeatForm({ beat, error }: { beat: Beat; error: Error | null }) {
  // Sits on the outermost box, which is rendered in every state of the form, so the visibility
  // check always has an element to watch.
  const form = useRef<HTMLDivElement>(null);
  const isOnScreen = useOnScreen(form);
  // Whether there are providers may not be known yet. The dialog below then gets null instead of
  // true or false.
  const { inputs, entered, selector, tweaker, model } = beat;
  const translate = useTexts();
  // For the inline fields. They report a value through `entered.choose`, while the dialog uses
  // `entered.change`; the two are separate callbacks.
  const fields = {
    inputs,
    values: entered.values,
    onValueChange: entered.choose,
    onOpenTweaker: tweaker.openInputs,
  };
  // Closing the error discards the run it came from. The run is looked up at the click, not at
  // rendering, and nothing happens if it is gone by then. The dialog is mounted only while it is
  // open, but its tab is kept in `tweaker`, outside the dialog.
  return (
    <Box
      ref={form}
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.25, px: 2, pb: 1.5 }}
    >
      {error && (
        <Alert
          severity="error"
          data-testid="ai-guidance"
          closeText={translate('ra.action.close')}
          onClose={() => beat.currentRun()?.discard()}
        >
          {messageOf(error)}
        </Alert>
      )}
      <PromptInputsInline {...fields} />
      <Warnings beat={beat} />
      {!model.hasProviders && <NoProviders />}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
        <Box
          sx={{
            maxWidth: '100%',
            // The rest of the row is kept for what comes late, so that no button moves then.
            '& .MuiButtonGroup-root > :first-of-type': {
              width: 'clamp(185px, 100cqw - 306px, 320px)',
              px: 1,
            },
          }}
        >
          <PromptSelector {...selector} minButtonWidth={0} allowShrink onOpenTweaker={tweaker.open} />
        </Box>
        {/* The estimate comes late. It takes only the remaining space, so that no button moves from under the
            pointer. The text around would let its numbers break anywhere. */}
        <Box sx={{ flex: '1 1 60px', minWidth: 0, lineHeight: 1, overflowWrap: 'normal' }}>
          <Context beat={beat} isOnScreen={isOnScreen} />
        </Box>
        <Tooltip describeChild title={translate('editor.beatBlock.clearTextUntilNextBeat')}>
          <Button size="small" color="inherit" onClick={beat.clear} sx={{ ml: 'auto' }}>
            {translate('editor.beatBlock.clearBeat_action_command')}
          </Button>
        </Tooltip>
      </Box>
      {tweaker.isOpen && (
        <PromptTweakerDialog
          {...selector}
          open
          onClose={tweaker.close}
          tab={tweaker.tab}
          onTab={tweaker.setTab}
          prompt={beat.prompt}
          inputDefinitions={inputs}
          inputValues={entered.values}
          onInputValueChange={entered.change}
          sceneId={beat.request?.sceneId ?? ''}
          beatNodeId={beat.beatId}
          hasEnabledProviders={model.isKnown ? model.hasProviders : null}
        />
      )}
    </Box>
  );
}

/** A component of its own, so that a key in the beat renders little. */
function Context({ beat, isOnScreen }: { beat: Beat; isOnScreen: boolean }) {
  // The estimate hook supplies both props of the badge. It also receives whether the form is on
  // screen.
  const text = useBeatText(beat);
  return <BeatContextBadge {...useContextEstimate(beat, text, isOnScreen)} />;
}

/**
 * Lists what may be missing or wrong in the beat before it is written. It is a component of its
 * own for the same reason as the estimate.
 */
function Warnings({ beat }: { beat: Beat }) {
  const text = useBeatText(beat);
  const { scene, inputs, entered } = beat;
  const translate = useTexts();
  const novel = useOpenNovel();
  // Reads the entries through the store, so a change to them renders the warnings again.
  const loreEntries = useStore(useSceneSurroundings().loreEntries);
  // Either source is enough: a scene without a point of view falls back on that of the novel. A
  // missing scene or novel counts as having none.
  const hasPointOfView = Boolean(scene?.pov?.type || novel?.pov?.type);
  const { values } = entered;
  // The list is worked out again when one of these values is a different object or string.
  // `values` is taken out of `entered` so that a new wrapper around the same values does not count
  // as a change.
  const warnings = useMemo(
    () => warningsOf({ text, hasPointOfView, loreEntries, inputs, values }),
    [text, hasPointOfView, loreEntries, inputs, values],
  );
  // With no warnings there is no box either, so the grid of the form leaves no gap. Each warning
  // serves as React key and as the end of a translation key, so it must be unique in the list and
  // have a text.
  if (!warnings.length) return null;
  return (
    <Box sx={{ display: 'flex', gap: 1, color: 'text.secondary' }}>
      <WarningAmber color="warning" fontSize="small" />
      <Box component="ul" sx={{ '&&&': { m: 0, p: 0 }, listStyle: 'none', typography: 'caption' }}>
        {warnings.map((warning) => (
          <li key={warning}>{translate(`editor.beatBlock.warnings.${warning}`)}</li>
        ))}
      </Box>
    </Box>
  );
}

/**
 * The button opens the provider dialog through a window event, so this component needs no
 * reference to the dialog. The event name must match the one its listener uses.
 */
function NoProviders() {
  const translate = useTexts();
  return (
    <Alert
      severity="info"
      data-testid="ai-provider-guidance"
      action={
        <Button
          color="inherit"
          size="small"
          onClick={() => announce('tamberlyn:open-llm-providers-dialog')}
          sx={{ whiteSpace: 'nowrap' }}
        >
          {translate('prompts.selector.manageProviders')}
        </Button>
      }
    >
      {translate('prompts.selector.noProviders')}
    </Alert>
  );
}
