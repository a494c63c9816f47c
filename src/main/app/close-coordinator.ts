type Intent = 'window-close' | 'app-quit';

interface CloseState {
  allowWindowClose: boolean;
  pendingIntent: Intent | undefined;
  closeRequestInFlight: boolean;
  confirmedQuitInProgress: boolean;
}

interface CloseActions {
  /** Whether a main window is open whose page can answer. */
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

/** Closes the main window or quits the program only after the page has saved. */
export class WindowCloseCoordinator {
  private state = { ...IDLE };

  constructor(private readonly actions: CloseActions) {}

  getState(): CloseState {
    return { ...this.state };
  }

  canWindowClose(): boolean {
    return this.state.allowWindowClose || !this.actions.hasTargetWindow();
  }

  /** Returns true when the window must stay open until the page answers. */
  handleWindowCloseRequest(): boolean {
    if (this.canWindowClose()) return false;
    this.askPage('window-close');
    return true;
  }

  /** Returns true when the program must wait until the page answers. */
  handleBeforeQuit(): boolean {
    if (this.state.confirmedQuitInProgress || !this.actions.hasTargetWindow()) return false;
    this.askPage('app-quit');
    return true;
  }

  /** Called when the page has saved. */
  confirmClose() {
    const intent = this.state.pendingIntent;
    if (!intent) return;
    const quits = intent === 'app-quit';
    this.state = { ...IDLE, allowWindowClose: true, confirmedQuitInProgress: quits };
    if (quits) this.actions.quitApp();
    else this.actions.closeWindow();
  }

  /** Called when the page could not save. Nothing closes, and the next attempt asks again. */
  declineClose() {
    this.state = { ...this.state, pendingIntent: undefined, closeRequestInFlight: false };
  }

  /** Asks a new page again, because the question may have gone to the previous one. */
  handlePageEntered() {
    if (this.state.closeRequestInFlight) this.actions.requestRendererClose();
  }

  handleWindowClosed() {
    this.state = { ...IDLE, confirmedQuitInProgress: this.state.confirmedQuitInProgress };
  }

  /** Drops a question that is still open, because the program ends without the answer. */
  handleWillQuit() {
    this.state = { ...IDLE };
  }

  /** Asks the page once. If both a close and a quit are requested before it answers, the quit counts. */
  private askPage(intent: Intent) {
    if (this.state.pendingIntent !== 'app-quit') this.state.pendingIntent = intent;
    if (this.state.closeRequestInFlight) return;
    this.state.closeRequestInFlight = true;
    this.actions.requestRendererClose();
  }
}
