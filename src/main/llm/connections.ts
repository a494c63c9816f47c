import { asc, eq, max } from 'drizzle-orm';
import type { Secrets } from '#host';
import { GoneError } from '#shared/errors';
import { providerDefinitions } from '#shared/models/providers';
import { mergeModelTraits } from '#shared/models/traits';
import {
  type ModelTraits,
  ProviderConnection,
  ProviderConnectionInput,
  ProviderConnectionPatch,
  type ProviderModel,
  ProviderReorderRequest,
} from '#shared/records/models';
import { Signal } from '#shared/signal';
import { readEach, readRow } from '../records/listing';
import { definedFields } from '../records/patches';
import type { Database } from '../storage/database';
import { prepared } from '../storage/prepared';
import { llmProvidersTable } from '../storage/schema';
import { splitAddress } from './connecting/addresses';
import { findUnreadable, keepSecrets, openSecrets, sealSecrets, withoutSecrets } from './connecting/secrets';
import { hasProviderSettingsChanged, mergeSettings, withoutBlanks } from './connecting/settings';
import type { Access } from './services/client';

type Row = typeof llmProvidersTable.$inferSelect;
type Outcome = Pick<Row, 'lastStatus'> & Partial<Pick<Row, 'lastTestedAt' | 'modelsCache'>>;

const notFound = (id: string) => new GoneError(`LLM provider connection ${id} not found.`);

const inOrder = prepared((db) =>
  db
    .select()
    .from(llmProvidersTable)
    .orderBy(asc(llmProvidersTable.position), asc(llmProvidersTable.createdAt)),
);

/** The writer's connections to the servers and services that run models. */
export class LlmProvidersModel {
  /** Emits the id of a connection that was deleted or now leads to another service. */
  readonly serviceChanged = new Signal<string>();
  /** Emits the id of a connection that was deleted or switched off. */
  readonly closed = new Signal<string>();
  /** Encrypted keys that could not be decrypted at the last check. */
  private locked: string[] = [];

  constructor(
    private readonly db: Database,
    private readonly secrets: Pick<Secrets, 'seal' | 'open'>,
  ) {}

  /** All connections in the writer's order. */
  list(): ProviderConnection[] {
    return readEach(inOrder(this.db), (row) => this.read(row));
  }

  /** Checks which keys can be decrypted. Before the first check, every stored key counts as usable. */
  async checkKeys(): Promise<void> {
    const keys = inOrder(this.db).flatMap(({ settings }) => settings.apiKey ?? []);
    this.locked = await findUnreadable(keys, this.secrets);
  }

  getById(id: string): ProviderConnection | null {
    const row = this.find(id);
    return row ? this.read(row) : null;
  }

  /** The connection with its decrypted secrets. */
  async accessTo(id: string): Promise<Access> {
    const row = this.find(id);
    if (!row) throw notFound(id);
    const secrets = await openSecrets(row.settings, this.secrets);
    const connection = { ...this.read(row), hasApiKey: secrets.apiKey !== undefined };
    return { connection, secrets, sealed: row.settings };
  }

  /** Stores the outcome of a test or a run. Null when the connection leads to another service since it began. */
  storeOutcome({ connection: { id }, sealed }: Access, outcome: Outcome): ProviderConnection | null {
    const row = this.db.transaction(() => {
      const stored = this.find(id);
      if (!stored) throw notFound(id);
      return hasProviderSettingsChanged(sealed, stored.settings) ? null : this.write(id, outcome);
    });
    return row && this.read(row);
  }

  async create(input: ProviderConnectionInput): Promise<ProviderConnection> {
    const { providerKey, name, settings = {}, ...fields } = ProviderConnectionInput.parse(input);
    const definition = providerDefinitions[providerKey];
    const sealedSettings = await sealSecrets(settings, {}, this.secrets);
    const row = this.db
      .insert(llmProvidersTable)
      .values({
        id: fields.id,
        providerKey,
        name: name?.trim() || definition.defaultName,
        position: this.nextPosition(),
        enabled: fields.enabled ?? definition.defaultEnabled,
        enableStreaming: fields.enableStreaming ?? definition.defaultStreaming,
        moderated: fields.moderated ?? definition.defaultModerated,
        settings: mergeSettings(providerKey, sealedSettings),
        ...formValues(fields),
      })
      .returning()
      .get();
    return this.read(row);
  }

  /** Updates a connection. When it now leads to another service, its list of models and its status are reset. */
  async update(id: string, patch: ProviderConnectionPatch): Promise<ProviderConnection> {
    const { name, settings, ...fields } = ProviderConnectionPatch.parse(patch);
    const sealedSettings =
      settings && (await sealSecrets(settings, this.find(id)?.settings ?? {}, this.secrets));
    const { row, isOtherService } = this.db.transaction(() => {
      const stored = this.find(id);
      if (!stored) throw notFound(id);
      const merged =
        sealedSettings && mergeSettings(stored.providerKey, keepSecrets(sealedSettings, stored.settings));
      const isOtherService = merged && hasProviderSettingsChanged(stored.settings, merged);
      const edits = definedFields({
        ...(isOtherService && { modelsCache: null, lastTestedAt: null, lastStatus: 'disconnected' as const }),
        // A status that is passed as undefined must not undo the reset.
        ...definedFields({ ...fields, ...formValues(fields) }),
        name: name === undefined ? name : name.trim() || providerDefinitions[stored.providerKey].defaultName,
        settings: merged,
      });
      return { row: edits ? this.write(id, edits) : stored, isOtherService };
    });
    if (isOtherService) this.serviceChanged.emit(id);
    if (!row.enabled) this.closed.emit(id);
    return this.read(row);
  }

  remove(id: string): void {
    this.db.delete(llmProvidersTable).where(eq(llmProvidersTable.id, id)).run();
    this.serviceChanged.emit(id);
    this.closed.emit(id);
  }

  reorder(request: ProviderReorderRequest): ProviderConnection[] {
    const { orderedIds } = ProviderReorderRequest.parse(request);
    this.db.transaction(() => {
      orderedIds.forEach((id, position) => {
        if (this.find(id)) this.write(id, { position });
      });
    });
    return this.list();
  }

  /** Stores traits that a run has detected. Null when the connection does not list the model. */
  updateModelTraits(id: string, modelId: string, traits: ModelTraits) {
    return this.updateModel(id, modelId, (model) => ({
      traits: mergeModelTraits(model.traits, traits),
      traitsDetectedAt: new Date().toISOString(),
    }));
  }

  updateModelContextLength(id: string, modelId: string, maxContextLength: number) {
    if (!Number.isFinite(maxContextLength) || maxContextLength <= 0) return null;
    return this.updateModel(id, modelId, (model) =>
      model.maxContextLength === maxContextLength ? null : { maxContextLength },
    );
  }

  updateLoadedModel(id: string, modelId: string, changes: Partial<ProviderModel>) {
    return this.updateModel(id, modelId, () => changes);
  }

  /** Updates a listed model. `changesOf` returns null when nothing changes. */
  private updateModel(
    id: string,
    modelId: string,
    changesOf: (model: ProviderModel) => Partial<ProviderModel> | null,
  ): ProviderConnection | null {
    const row = this.db.transaction(() => {
      const stored = this.find(id);
      const cache = stored?.modelsCache;
      const model = cache?.chat.find((candidate) => candidate.id === modelId);
      if (!stored || !cache || !model) return null;
      const changes = changesOf(model);
      if (!changes) return stored;
      const chat = cache.chat.map((other) => (other === model ? { ...model, ...changes } : other));
      return this.write(id, { modelsCache: { ...cache, chat } });
    });
    return row && this.read(row);
  }

  private find(id: string): Row | undefined {
    return this.db.select().from(llmProvidersTable).where(eq(llmProvidersTable.id, id)).get();
  }

  private write(id: string, edits: Partial<Row>): Row {
    const updatedAt = new Date().toISOString();
    const { id: column } = llmProvidersTable;
    return this.db
      .update(llmProvidersTable)
      .set({ ...edits, updatedAt })
      .where(eq(column, id))
      .returning()
      .get();
  }

  private nextPosition(): number {
    const last = this.db
      .select({ position: max(llmProvidersTable.position) })
      .from(llmProvidersTable)
      .get();
    return (last?.position ?? -1) + 1;
  }

  private read(row: Row): ProviderConnection {
    const { apiKey } = row.settings;
    const hasApiKey = apiKey !== undefined && !this.locked.includes(apiKey);
    const settings = withoutSecrets(withoutBlanks(row.settings));
    return readRow(ProviderConnection, 'provider connection', { ...row, settings, hasApiKey });
  }
}

/** The values of the connection's form that have columns of their own. */
function formValues({ host, port, url }: Pick<ProviderConnectionPatch, 'host' | 'port' | 'url'>) {
  const stored = (text?: string) => (text === undefined ? text : splitAddress(text.trim()).address || null);
  return definedFields({ host: stored(host), port: stored(port), url: stored(url) });
}
