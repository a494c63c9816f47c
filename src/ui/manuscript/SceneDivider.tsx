/*
 * Draws the divider between scenes in the style chosen in the format settings. `SceneDivider`
 * reads the setting and `Sign` turns it into markup, hidden from screen readers.
 */
import { memo } from 'react';
import { useFormatSettings } from '../editor/format-settings';
import { useTexts } from '../i18n/use-texts';

/**
 * A repetition moves 20 units right: `q` draws an arch 10 wide and `t` mirrors it into a trough.
 * Six of them fill the 120 units of the view box.
 */
const wave = Array.from({ length: 6 }, () => 'q 5 -8 10 0 t 10 0').join(' ');

/** The sign between two scenes. */
export const SceneDivider = memo(function SceneDivider() {
  const { settings } = useFormatSettings();
  return (
    <div aria-hidden className="scene-divider">
      <Sign kind={settings.sceneDivider} />
    </div>
  );
});

function Sign({ kind }: { kind: string | undefined }) {
  const translate = useTexts();
  switch (kind) {
    case 'line':
      return <div className="divider-line" />;
    case 'wave':
      return (
        <svg width="60%" height="20" viewBox="0 0 120 20" preserveAspectRatio="none" aria-hidden>
          <path d={`M 0 10 ${wave}`} fill="none" stroke="currentColor" vectorEffect="non-scaling-stroke" />
        </svg>
      );
    case 'heart':
      return (
        <>
          <span>•</span>
          <span className="divider-heart">♥</span>
          <span>•</span>
        </>
      );
    case 'asterisks':
      return (
        <span className="divider-asterisks">{translate('novels.format.sceneDivider.asterisksPreview')}</span>
      );
    // A missing or unknown setting ends here, so a sign is always drawn.
    default:
      return <div className="divider-diamond" />;
  }
}
