type Intent = 'window-close' | 'app-quit';

export interface CloseState {
  allowWindowClose: boolean;
  pendingIntent: Intent | undefined;
  closeRequestInFlight: boolean;
  confirmedQuitInProgress: boolean;
}

export interface CloseActions {
  /** A main window is open and its page can be asked. */
  hasTargetWindow(): boolean;
  requestRendererClose(): void;
  closeWindow(): void;
  quitApp(): void;
}

const IDLE: CloseState = {
  allowWindowClose: false,
  pendingIntent: undefined,
  closeRequestInFlight: false,
  confirmedQuitInProgress: false,
};

/** The main window closes, and the program quits, only after the page has saved. */
export class WindowCloseCoordinator {
  private readonly actions: CloseActions;
  private state = { ...IDLE };

  constructor(actions: CloseActions) {
    this.actions = actions;
  }

  getState(): CloseState {
    return { ...this.state };
  }

  canWindowClose(): boolean {
    return this.state.allowWindowClose || !this.actions.hasTargetWindow();
  }

  /** True when the close must wait for the page. */
  handleWindowCloseRequest(): boolean {
    if (this.canWindowClose()) return false;
    this.askPage('window-close');
    return true;
  }

  /** True when the quit must wait for the page. */
  handleBeforeQuit(): boolean {
    if (this.state.confirmedQuitInProgress || !this.actions.hasTargetWindow()) return false;
    this.askPage('app-quit');
    return true;
  }

  /** The page has saved. */
  confirmClose() {
    const intent = this.state.pendingIntent;
    if (!intent) return;
    const quits = intent === 'app-quit';
    this.state = { ...IDLE, allowWindowClose: true, confirmedQuitInProgress: quits };
    if (quits) this.actions.quitApp();
    else this.actions.closeWindow();
  }

  /** The page could not save: everything stays, and the next attempt asks again. */
  declineClose() {
    this.state = { ...this.state, pendingIntent: undefined, closeRequestInFlight: false };
  }

  /** The question may have gone to the document before this one. */
  handlePageEntered() {
    if (this.state.closeRequestInFlight) this.actions.requestRendererClose();
  }

  handleWindowClosed() {
    this.state = { ...IDLE, confirmedQuitInProgress: this.state.confirmedQuitInProgress };
  }

  handleWillQuit() {
    this.state = { ...IDLE };
  }

  /** The page is asked once; its one answer serves the strongest wish that came up meanwhile. */
  private askPage(intent: Intent) {
    if (this.state.pendingIntent !== 'app-quit') this.state.pendingIntent = intent;
    if (this.state.closeRequestInFlight) return;
    this.state.closeRequestInFlight = true;
    this.actions.requestRendererClose();
  }
}
