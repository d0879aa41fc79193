/** Returns the mode and tables of each IndexedDB transaction that is opened while `work` runs. */
export async function transactionsDuring(work: () => Promise<unknown>) {
  const { prototype } = IDBDatabase
  // oxlint-disable-next-line typescript/unbound-method -- called below with its database
  const { transaction } = prototype
  const opened: { mode: IDBTransactionMode; tables: string[] }[] = []
  prototype.transaction = function (tables, mode = 'readonly', options) {
    opened.push({ mode, tables: typeof tables === 'string' ? [tables] : [...tables] })
    return transaction.call(this, tables, mode, options)
  }
  await work().finally(() => (prototype.transaction = transaction))
  return opened
}
