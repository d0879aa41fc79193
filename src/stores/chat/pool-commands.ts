import { logError } from '@/base/errors'
import type { CommandParams, ContractClient, PoolEntry } from '@/client/contract/types'
import type { PoolAuditEvent } from '@/relay/pool-audit'
import { getDefaultPoolConfig } from '@/relay/runtime-config'

/** Loaded on first use, to keep it out of the first load. */
const loadAudit = () => import('@/relay/pool-audit')

/** Drops the pool that holds the account's mailbox and storage chat. No other chat goes there. */
export const poolRows = (pools: readonly PoolEntry[]): PoolEntry[] =>
  pools.filter(({ kind }) => kind !== 'vault')

/** The pool commands. Each change that succeeds is written to the pool audit. */
export function poolCommands(contract: ContractClient, pools: () => readonly PoolEntry[]) {
  const known = (id: string) => pools().find((pool) => pool.id === id)

  async function audit(event: PoolAuditEvent, poolId: string, slug = '', serverUrl?: string) {
    const row = { poolId, slug, event, source: 'user', ...(serverUrl && { serverUrl }) }
    await loadAudit()
      .then(({ recordPoolEvent }) => recordPoolEvent(row))
      .catch(logError('[ChatStore] Pool audit:'))
  }

  return {
    async addPoolRecord(params: CommandParams['pool.add']) {
      const answer = await contract.command('pool.add', params)
      if (answer.ok) await audit('user-added', answer.value.pool, params.slug, params.serverUrl)
      return answer
    },
    async updatePoolRecord(params: CommandParams['pool.update']) {
      const { slug, serverUrl } = { ...known(params.pool), ...params }
      const answer = await contract.command('pool.update', params)
      if (answer.ok) await audit('user-edited', answer.value.pool, slug, serverUrl)
      return answer
    },
    /** Saves the pool unchanged, which makes the engine try its relay again. That is no edit to audit. */
    retryPool: ({ id: pool, serverUrl }: PoolEntry) =>
      contract.command('pool.update', { pool, serverUrl }),
    async removePoolRecord(params: CommandParams['pool.remove']) {
      const pool = known(params.pool)
      const answer = await contract.command('pool.remove', params)
      if (answer.ok) await audit('user-removed', params.pool, pool?.slug, pool?.serverUrl)
      return answer
    },
    poolKeyOf: (params: CommandParams['pool.key']) => contract.command('pool.key', params),
  }
}

/** Gives each configured pool its first audit row. */
export async function auditPoolsSeen(pools: readonly PoolEntry[]): Promise<void> {
  const { configSight, notePoolsSeen } = await loadAudit()
  const configured = getDefaultPoolConfig()
  const seen = pools.map(({ kind: type, ...pool }) => ({ ...pool, type }))
  await notePoolsSeen(seen, configured && configSight(configured))
}
