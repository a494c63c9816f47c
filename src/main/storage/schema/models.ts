/*
 * Stores the connections to model providers and, for single models of a connection, their
 * overridden traits and whether they are enabled. Both model tables hang on the provider row and
 * are deleted with it.
 */
import { sqliteTable, text, unique } from 'drizzle-orm/sqlite-core';
import type { ModelsCache, ModelTraits, ProviderConnectionStatus, ProviderKey } from '#shared/records/models';
import {
  flagColumn,
  idColumn,
  jsonObjectColumn,
  jsonOrNullColumn,
  positionColumn,
  timestamps,
} from './columns';

/**
 * `providerKey` is not unique, so one provider can have several connections. Damaged `settings`
 * are read as an empty object, a damaged `modelsCache` as null.
 */
export const llmProvidersTable = sqliteTable('llm_providers', {
  id: idColumn(),
  providerKey: text('provider_key').$type<ProviderKey>().notNull(),
  name: text('name').notNull(),
  position: positionColumn(),
  enabled: flagColumn('enabled').notNull().default(true),
  enableStreaming: flagColumn('enable_streaming').notNull().default(true),
  moderated: flagColumn('moderated').notNull().default(false),
  settings: jsonObjectColumn<Record<string, string>>('settings').notNull().default({}),
  host: text('host'),
  port: text('port'),
  url: text('url'),
  modelsCache: jsonOrNullColumn<ModelsCache>('models_cache'),
  lastStatus: text('last_status').$type<ProviderConnectionStatus>().notNull().default('disconnected'),
  lastTestedAt: text('last_tested_at'),
  ...timestamps(),
});

/**
 * `modelId` is plain text without a foreign key, so a row can name a model that the provider no
 * longer offers.
 */
const providerModel = () => ({
  id: idColumn(),
  providerId: text('provider_id')
    .notNull()
    .references(() => llmProvidersTable.id, { onDelete: 'cascade' }),
  modelId: text('model_id').notNull(),
});

/**
 * The pair is unique, not the model alone: the same `modelId` under two providers gives two rows,
 * and a second save for one pair must update.
 */
export const llmProviderModelOverridesTable = sqliteTable(
  'llm_provider_model_overrides',
  {
    ...providerModel(),
    overrides: jsonObjectColumn<ModelTraits>('overrides').notNull().default({}),
    ...timestamps(),
  },
  (table) => [unique('providerModelUnique').on(table.providerId, table.modelId)],
);

/**
 * A row inserted without flags is disabled, the reverse of a new provider.
 */
export const llmProviderModelAvailabilityTable = sqliteTable(
  'llm_provider_model_availability',
  {
    ...providerModel(),
    enabled: flagColumn('enabled').notNull().default(false),
    /** True for a model that the program has enabled, until the writer chooses one. */
    proposed: flagColumn('proposed').notNull().default(false),
    ...timestamps(),
  },
  (table) => [unique('providerModelUnique').on(table.providerId, table.modelId)],
);
