/*
 * Drives the provider dialog in a puppeteer page against a model service started for the tests,
 * and checks what was stored through the program's own calls. One program, one page and one
 * service last for the whole run, so the tests build on each other: the connection made first is
 * later renamed, broken and repaired. They need the written order, and some leave the dialog open
 * for the next. Actions in the page wait for their element, while stored values are polled until
 * they match.
 */
import type { ServerResponse } from 'node:http';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { llmProviders } from '#shared/channels/index';
import type { ProviderConnection, ProviderModelAvailability } from '#shared/records/models';
import { delayRequest } from './support/delayed-requests';
import { inspectPage, untilCalm } from './support/inspect-page';
import { startModels } from './support/models';
import { startProgram } from './support/program';
import { eventually } from './support/waiting';

let models: Awaited<ReturnType<typeof startModels>>;
let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

beforeAll(async () => {
  models = await startModels();
  program = await startProgram({ scripted: false });
  page = program.page;
  await page.setViewport({ width: 1200, height: 1000 });
});
afterAll(async () => {
  // If the setup fails halfway, one or both variables are still unset; the optional calls let
  // whatever did start be stopped.
  await program?.stop();
  await models?.stop();
});

/**
 * Unwraps the `data` of a reply. The type argument is a bare cast, so a wrong one shows up only in
 * the expectations.
 */
const call = async <Data>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Data }).data;
const connections = () => call<ProviderConnection[]>('llmProviders.list');
/**
 * A locator looks for its element only when used and retries until it is there, so the helpers
 * below need no separate wait after the dialog opens or redraws.
 */
const inDialog = (selector: string) => page.locator(`[role=dialog] ${selector}`);
const click = (text: string) => inDialog(`button::-p-text(${text})`).click();
const see = (text: string) => inDialog(`::-p-text(${text})`).wait();
/**
 * The triple click selects the old content, so the typed text replaces it instead of being added
 * to it. The keys go to whatever has the focus, which the click has just set.
 */
const fill = async (field: string, text: string) => {
  await inDialog(`#connection-${field}`).click({ count: 3 });
  await page.keyboard.type(text);
};
/**
 * Returns as soon as the event is sent, not when the dialog is visible; the next locator does that
 * waiting.
 */
const openDialog = () =>
  page.evaluate(() => window.dispatchEvent(new CustomEvent('tamberlyn:open-llm-providers-dialog')));
const closeDialog = async () => {
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
};
const until = eventually;

test('the first connection needs only an address and a test, which enables one model', async () => {
  await page.locator('[data-testid=app-state-indicator]').click();
  await page.locator('[data-testid=ai-jobs-drawer] ::-p-text(Manage providers)').click();
  await see('install Ollama or LM Studio');
  await click('Add a provider');
  await inDialog('[aria-label="Add: Ollama"]').click();
  await see('Run Test');
  await fill('host', models.address.replace('http://', ''));
  await click('Test');
  await see('Connected');
  await page.waitForSelector('[role=dialog] input[aria-label^="Include model-a"]:checked');
  // This can be asked without waiting, because the line above has already waited for the boxes to
  // reflect the test.
  expect(await page.$('[role=dialog] input[aria-label^="Include model-b"]:checked')).toBeNull();
  expect(await inspectPage(page)).toEqual([]);
  await page.keyboard.press('Escape');
  await closeDialog();
  await page.locator('[data-testid=app-state-indicator][aria-label="AI idle"]').wait();
});

test('a new connection is tested even if its dialog is closed at once', async () => {
  const [first] = await connections();
  await call('llmProviders.update', first!.id, { enabled: false });
  await openDialog();
  await click('Add');
  await inDialog('[aria-label="Add: Ollama"]').click();
  await inDialog('::-p-text(Run Test)').wait();
  await fill('host', models.address.replace('http://', ''));
  // "Test" is never pressed here, so the status polled for below can only come from a test that
  // the program began by itself.
  await closeDialog();
  const added = await until(async () => {
    // Until the new connection is listed, the second entry is undefined and reading its status
    // throws, which counts as one more failed attempt.
    const connection = (await connections())[1]!;
    expect(connection.lastStatus).toBe('connected');
    return connection;
  });
  expect(await call('llmProviderModelAvailability.list', added.id)).toMatchObject([
    { modelId: 'model-a', enabled: true },
  ]);
  // Later tests expect the next connection they add at index 1 and work with the first one, so the
  // list is put back as it was.
  await program.call('llmProviders.remove', added.id);
  await call('llmProviders.update', first!.id, { enabled: true });
});

test('closing the dialog of a connection saves the last typed letters', async () => {
  await openDialog();
  // The trailing space is deliberate: the name is expected to be stored without it.
  await fill('name', 'Tower in the cellar ');
  await closeDialog();
  expect((await connections())[0]!.name).toBe('Tower in the cellar');
});

test('a failed test shows the reason and keeps the typed settings', async () => {
  await openDialog();
  await fill('port', '9');
  await click('Test');
  const alert = await page.waitForSelector('[role=dialog] [role=alert]');
  expect(await alert!.evaluate(({ textContent }) => textContent)).toContain('Ollama');
  expect(await page.$eval('#connection-port', (field) => (field as HTMLInputElement).value)).toBe('9');
  // The new port is saved before the test. Until then the button must already show that the test runs.
  const runs = inDialog('button::-p-text(Testing)').wait();
  // The save is held until the button reads "Testing". A button that changed only after the save
  // would leave the two waiting for each other, and the test would time out.
  delayRequest(program, llmProviders.update.channel, () => runs);
  await fill('port', new URL(models.address).port);
  // The message was about the old port.
  await page.waitForSelector('[role=dialog] [role=alert]', { hidden: true });
  await click('Test');
  await see('Connected');
  expect(await page.$('[role=dialog] [role=alert]')).toBeNull();
});

test('the enabled models are stored, and kept when a test finds other models', async () => {
  await inDialog('input[aria-label^="Include model-b"]').click();
  const chosen = async () =>
    (await call<ProviderModelAvailability[]>('llmProviderModelAvailability.list'))
      .filter(({ enabled }) => enabled)
      .map(({ modelId }) => modelId);
  // The automatically enabled model is replaced by the first choice.
  await until(async () => expect(await chosen()).toEqual(['model-b']));
  // Asking for the unchecked box makes the click wait until the page shows that model-a is off. A
  // click on a box still drawn as checked could switch it the wrong way.
  await inDialog('input[aria-label^="Include model-a"]:not(:checked)').click();
  await until(async () => expect(await chosen()).toEqual(['model-a', 'model-b']));
  // The service now offers model-a and model-c while model-a and model-b are enabled. So model-b
  // is reported as missing, and after its removal only model-a is left: model-c is not enabled by
  // itself.
  models.setting.models = ['model-a', 'model-c'];
  await click('Test');
  await see('Missing from provider');
  await inDialog('[aria-label="Remove stale config"]').click();
  await until(async () => expect(await chosen()).toEqual(['model-a']));
});

test('an API key is sent to its service and not shown again', async () => {
  await click('Add');
  await inDialog('[aria-label="Add: OpenAI"]').click();
  await inDialog('#connection-apiKey').wait();
  await click('Test');
  await see('Missing required fields: API Key');
  await fill('apiKey', 'sk-of-the-writer');
  await fill('baseUrl', `${models.address}/v1`);
  await click('Test');
  await until(async () =>
    expect((await connections())[1]).toMatchObject({ lastStatus: 'connected', hasApiKey: true }),
  );
  expect(models.requests.at(-1)!.headers.authorization).toBe('Bearer sk-of-the-writer');
  await until(async () =>
    expect(await page.$eval('#connection-apiKey', (field) => (field as HTMLInputElement).value)).toBe(''),
  );
  // The pressed button keeps the focus.
  await until(async () =>
    expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Test'),
  );
});

test('another key can be typed right after the stored one was removed', async () => {
  const removal = await page.waitForSelector('[role=dialog] [aria-label="Remove the stored key"]');
  await removal!.focus();
  await page.keyboard.press('Enter');
  await until(async () => expect((await connections())[1]).toMatchObject({ hasApiKey: false }));
  // Nothing is clicked before typing, so the letters reach the key field only if the removal has
  // moved the focus there.
  await page.keyboard.type('sk-another');
  await until(async () => expect((await connections())[1]).toMatchObject({ hasApiKey: true }));
});

test('a test whose connection is deleted meanwhile shows no notice', async () => {
  const { id } = (await connections())[1]!;
  models.setting.fault = 'silent';
  await click('Test');
  // The deletion must hit a test that is under way, so this waits until the service holds one
  // unanswered request.
  await until(async () => expect(models.answering.size).toBe(1));
  await click('Delete');
  await until(async () => expect(await connections()).toHaveLength(1));
  // This request shares the running test. It is answered after that of the dialog.
  const ended = call('llmProviders.test', id).catch(String);
  models.setting.fault = null;
  for (const answer of models.answering.keys()) (answer as ServerResponse).destroy();
  expect(await ended).toContain('not found');
  // Notices are shown one after another.
  await page.waitForSelector('::-p-text(Connection removed.)', { hidden: true });
  await untilCalm(page);
  expect(await page.$('::-p-text(not found)')).toBeNull();
  await closeDialog();
});

test('a double click on "Delete" deletes one connection, not the next one too', async () => {
  for (const name of ['Attic', 'Barn']) await call('llmProviders.create', { providerKey: 'ollama', name });
  await openDialog();
  await inDialog('[role=button]::-p-text(Attic)').click();
  // Waits until the form shows Attic; otherwise the click could land on the "Delete" of the
  // connection shown before.
  await inDialog('#connection-name[value=Attic]').wait();
  // After the first click another connection may take Attic's place, with its own "Delete" under
  // the pointer. The second click must not count for that one.
  await inDialog('button::-p-text(Delete)').click({ count: 2, delay: 60 });
  await see('Barn');
  await page.waitForSelector('[role=dialog] ::-p-text(Attic)', { hidden: true });
  await untilCalm(page);
  expect((await connections()).map(({ name }) => name)).toEqual([expect.any(String), 'Barn']);
  await closeDialog();
});

test('a key that cannot be stored keeps the dialog open, and notices tell why', async () => {
  let isLocked = true;
  delayRequest(program, llmProviders.update.channel, async () => {
    if (isLocked)
      throw new Error("The key could not be stored safely. Unlock the system's keyring and try again.");
  });
  await openDialog();
  await fill('name', 'Cellar');
  const notice = "::-p-text(Unlock the system's keyring)";
  await page.waitForSelector(notice);
  // The first notice has to be gone before Escape is pressed, or the next wait would be met by the
  // old notice instead of a new one.
  await page.waitForSelector(notice, { hidden: true });
  await page.keyboard.press('Escape');
  await page.waitForSelector(notice);
  isLocked = false;
  // Nothing is typed or pressed after the lock is lifted, so the program has to repeat the save by
  // itself.
  await until(async () => expect((await connections())[0]).toMatchObject({ name: 'Cellar' }));
  await closeDialog();
});

test('the button that closes a failure is named in the language of the page', async () => {
  await page.evaluate(() => {
    localStorage.setItem('RaStore.locale', '"uk"');
    // The mark exists only in the old document, so the selector below cannot match before the
    // reload has happened.
    document.body.id = 'former';
    // The delay lets this call return first; a reload within it could destroy the context that
    // still has to answer.
    setTimeout(() => location.reload());
  });
  await page.waitForSelector('body:not(#former) #main-content');
  await openDialog();
  // Ports end at 65535, so this test cannot succeed and its message is certain to appear.
  await fill('port', '99999');
  await click('Перевірити');
  await inDialog('[role=alert] [aria-label="Закрити"]').click();
  await page.waitForSelector('[role=dialog] [role=alert]', { hidden: true });
  await closeDialog();
});
