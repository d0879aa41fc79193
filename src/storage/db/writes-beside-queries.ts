import { Dexie, type DBCore, type Middleware } from 'dexie'

/** The library's promise zone, which its types do not show. A live query's zone has the field `subscr`. */
interface Zones {
  PSD: { subscr?: object }
  newPSD<Result>(run: () => Result, fields: { subscr: undefined }): Result
}
const zones = Dexie.Promise as unknown as Zones

/**
 * Dexie middleware that allows writes in the zone of a live query. Whoever waits for the same promise as a
 * query, such as a cached read, goes on in the query's zone, where the library refuses all writes.
 */
export const writesBesideQueries: Middleware<DBCore> = {
  stack: 'dbcore',
  name: 'writesBesideQueries',
  level: 50,
  create: (core) => ({
    transaction: (stores, mode, options) =>
      mode === 'readonly' || !zones.PSD.subscr
        ? core.transaction(stores, mode, options)
        : zones.newPSD(() => core.transaction(stores, mode, options), { subscr: undefined }),
  }),
}
