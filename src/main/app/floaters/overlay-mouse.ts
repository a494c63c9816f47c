import type { Layer, Point } from '#host';
import { floaterOverlay as events } from '#shared/channels/index';
import type { FloaterHitTarget, FloaterHover } from '#shared/records/windows';
import { sendToWindow } from '../broadcast';
import { hitTestFloaters, NO_HOVER, readHitTargets, toHeight } from './hit-test';

/**
 * The mouse over the floaters. Its events pass through to the manuscript, except on a floater. The places of the floaters
 * are stored here, so that no page must be asked.
 */
export class OverlayMouse {
  private pointer = { x: -1, y: -1 };
  /** The places of the floaters, measured from the end of `safeTop`, the height that they leave free at the top. */
  private hitTargets: { safeTop: number; floaters: FloaterHitTarget[] } = { safeTop: 0, floaters: [] };
  private passesThrough = true;
  /** Whether the floaters get all events, as during a drag. */
  private isLocked = false;
  hover: FloaterHover = NO_HOVER;

  constructor(private readonly findLayer: () => Layer | undefined) {}

  moveTo(point: Point) {
    this.pointer = point;
    this.follow();
  }

  /** Updates the places of the floaters. The pointer may be over another one now, even if it has not moved. */
  setTargets({ safeTop, floaters }: { safeTop?: unknown; floaters?: unknown }) {
    this.hitTargets = { safeTop: toHeight(safeTop), floaters: readHitTargets(floaters) };
    this.follow();
  }

  setPassthrough({ ignore = true, lock = false }: { ignore?: boolean; lock?: boolean }) {
    this.isLocked = lock;
    this.passThrough(ignore);
  }

  /** Lets all events pass until the floaters have places again. */
  release() {
    this.isLocked = false;
    this.hitTargets = { safeTop: 0, floaters: [] };
    this.show(NO_HOVER);
    this.passThrough(true);
  }

  /** Applies the state to a newly opened layer, through which all events pass at first. */
  restore() {
    this.passThrough(this.passesThrough);
  }

  private follow() {
    if (this.isLocked) return;
    const { safeTop, floaters } = this.hitTargets;
    const y = this.pointer.y - safeTop;
    const { overTarget, ...hover } = hitTestFloaters(this.pointer.x, y, y < 0 ? [] : floaters);
    this.show(hover);
    const passesThrough = !overTarget;
    if (passesThrough !== this.passesThrough) this.passThrough(passesThrough);
  }

  private show(hover: FloaterHover) {
    const ids = Object.keys(NO_HOVER) as (keyof FloaterHover)[];
    if (ids.every((id) => hover[id] === this.hover[id])) return;
    this.hover = hover;
    sendToWindow(this.findLayer(), events.onHover, hover);
  }

  private passThrough(passesThrough: boolean) {
    this.passesThrough = passesThrough;
    this.findLayer()?.takeMouse(!passesThrough);
  }
}
