import type { DBCore, Middleware } from 'dexie'

/**
 * Makes every update read its rows anew. Within a transaction the library remembers rows by their id
 * alone and may write a row of one table into another: a message has the id of its event.
 */
export const freshRows: Middleware<DBCore> = {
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
