import type { DBCore, Middleware } from 'dexie'

/**
 * Dexie middleware that makes every update re-read its rows. Within a transaction Dexie caches rows
 * by id regardless of table, so it could write an event's row over the message that has the same
 * id.
 */
export const freshRowsMiddleware: Middleware<DBCore> = {
  stack: 'dbcore',
  name: 'freshRows',
  level: 50,
  create: (core) => ({
    table(name) {
      const table = core.table(name)
      return {
        ...table,
        getMany(request) {
          const { cache: _, ...fresh } = request
          return table.getMany(fresh)
        },
      }
    },
  }),
}
