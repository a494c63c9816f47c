/*
 * Keeps what the writer decides about single models: corrected traits in one table, and in another
 * whether a model is enabled. Both classes share one base that reads, removes and upserts rows
 * keyed by connection and model id. Zod schemas parse the input before it is written, and the rows
 * again when they are read. For a new connection one enabled row may be proposed; it gives way
 * once the writer enables a model there.
 */
import { and, asc, eq } from 'drizzle-orm';
import { z } from 'zod';
import { defaultModelOf } from '#shared/models/settings';
import {
  ModelTraits,
  type ProviderConnection,
  ProviderModelAvailability,
  ProviderModelOverride,
} from '#shared/records/models';
import type { Database } from '../storage/database';
import { llmProviderModelAvailabilityTable, llmProviderModelOverridesTable } from '../storage/schema';

const OfModel = z.object({ providerId: z.string(), modelId: z.string() });
type OfModel = z.infer<typeof OfModel>;
/**
 * Left-out overrides become an empty object, so such an upsert clears the earlier ones.
 */
const OverrideInput = OfModel.extend({ overrides: ModelTraits.default({}) });
const AvailabilityInput = OfModel.extend({ enabled: z.boolean() });

type ModelTable = typeof llmProviderModelOverridesTable | typeof llmProviderModelAvailabilityTable;

/** One record for each model of a connection. The service may no longer have the model. */
abstract class StoredForModels<Stored> {
  constructor(
    protected readonly db: Database,
    private readonly table: ModelTable,
    private readonly record: z.ZodType<Stored>,
  ) {}

  /** All records but damaged ones. */
  list(providerId?: string): Stored[] {
    const { table } = this;
    // An undefined condition puts no filter on the query, so a call without an id lists the rows
    // of every connection.
    const rows = this.db
      .select()
      .from(table)
      .where(providerId === undefined ? undefined : eq(table.providerId, providerId))
      .orderBy(asc(table.providerId), asc(table.modelId))
      .all();
    // A row that fails the schema has no data and becomes an empty array, which flatMap drops.
    return rows.flatMap((row) => this.record.safeParse(row).data ?? []);
  }

  getForModel(providerId: string, modelId: string): Stored | null {
    const row = this.db.select().from(this.table).where(this.is({ providerId, modelId })).get();
    return this.record.safeParse(row).data ?? null;
  }

  remove(model: OfModel): { success: true } {
    this.db
      .delete(this.table)
      .where(this.is(OfModel.parse(model)))
      .run();
    return { success: true };
  }

  protected store(
    model: OfModel,
    values: { overrides: ModelTraits } | { enabled: boolean; proposed: boolean },
  ): Stored {
    const { table } = this;
    // Only the update branch sets this time; an insert leaves the column to the table.
    const updatedAt = new Date().toISOString();
    const row = this.db
      .insert(table)
      .values({ ...model, ...values })
      .onConflictDoUpdate({ target: [table.providerId, table.modelId], set: { ...values, updatedAt } })
      .returning()
      .get();
    return this.record.parse(row);
  }

  private is({ providerId, modelId }: OfModel) {
    return and(eq(this.table.providerId, providerId), eq(this.table.modelId, modelId));
  }
}

/** The writer's corrections of a model's traits. */
export class ModelOverridesModel extends StoredForModels<ProviderModelOverride> {
  constructor(db: Database) {
    super(db, llmProviderModelOverridesTable, ProviderModelOverride);
  }

  /** Replaces all earlier overrides of the model. */
  upsert(input: z.input<typeof OverrideInput>): ProviderModelOverride {
    const { overrides, ...model } = OverrideInput.parse(input);
    return this.store(model, { overrides });
  }
}

/** The models that the writer has enabled. One without a record is disabled. */
export class ModelAvailabilityModel extends StoredForModels<ProviderModelAvailability> {
  constructor(db: Database) {
    super(db, llmProviderModelAvailabilityTable, ProviderModelAvailability);
  }

  upsert(input: z.input<typeof AvailabilityInput>): ProviderModelAvailability {
    const { enabled, ...model } = AvailabilityInput.parse(input);
    const { providerId, proposed } = llmProviderModelAvailabilityTable;
    const isProposed = and(eq(providerId, model.providerId), eq(proposed, true));
    // Has to cover the whole connection, not just this model: if model A was proposed and the
    // writer enables B, A's row goes and B's is stored. Disabling a model leaves a proposal for
    // another one in place.
    if (enabled) this.db.delete(llmProviderModelAvailabilityTable).where(isProposed).run();
    return this.store(model, { enabled, proposed: false });
  }

  /**
   * Enables the first model of a new connection, so that it can be used at once. The writer's first choice replaces it.
   */
  enableFirstModel(connection: ProviderConnection): void {
    const models = connection.modelsCache?.chat.map(({ id }) => id) ?? [];
    const { id: providerId } = connection;
    const hasDefault = models.includes(defaultModelOf(connection) ?? '');
    // A disabled record counts too, so a model that the writer has switched off is not enabled
    // again.
    if (!models[0] || hasDefault || this.list(providerId).length > 0) return;
    this.store({ providerId, modelId: models[0] }, { enabled: true, proposed: true });
  }
}
