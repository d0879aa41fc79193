/*
 * Checks the class audit first as a pure decision and then as a whole run. The table feeds
 * planClassDeclaration a genesis, a local row and an observed encryption mode. The second test
 * backs in-memory services with one map, so a chat's id alone selects its genesis, unproven keys
 * and row, and then compares both the report and the recorded calls.
 */
import { expect, it, vi } from 'vitest'
import type { ChatRow } from '@/storage/schema'
import { auditChatClasses, type ClassAuditServices, planClassDeclaration } from './audit'

// A string stands for a reason or for not_needed, an object for the exact fields to declare. With
// em already "enhanced" in the genesis, only im is planned, and it is "closed" because that
// encryption fixes it. The last row passes every local look-up and is turned down only by
// checkClassDeclaration.
it.each([
  [{ ct: 'group', em: 'basic', im: 'open' }, {}, undefined, 'not_needed'],
  [{}, {}, undefined, 'ct_missing'],
  [{ ct: 'club' }, {}, undefined, 'ct_unknown'],
  [{ ct: 'group' }, {}, undefined, 'em_unknown_locally'],
  [{ ct: 'group' }, { encryptionMode: 'basic' }, 'basic', { em: 'basic', im: 'open' }],
  [{ ct: 'group' }, { encryptionMode: 'basic' }, 'enhanced', 'em_mismatch'],
  [{ ct: 'group', em: 'enhanced' }, {}, undefined, { im: 'closed' }],
  [{ ct: 'direct', em: 'enhanced', im: 'closed' }, {}, undefined, 'td_unknown_locally'],
  [
    { ct: 'direct' },
    { encryptionMode: 'enhanced', targetDid: 'did:b' },
    undefined,
    { em: 'enhanced', im: 'closed', td: 'did:b' },
  ],
  [{ ct: 'direct', em: 'basic' }, { targetDid: 'did:b' }, undefined, 'combination_forbidden'],
] as const)(
  'planClassDeclaration for genesis %o, local row %o and observed encryption %s gives %o',
  (genesis, local, observed, expected) => {
    const plan = planClassDeclaration(genesis, local, observed)
    // All three entries are evaluated whatever the kind, so each one tests for its property before
    // reading it.
    const told = {
      not_needed: 'not_needed',
      needs_decision: 'reason' in plan && plan.reason,
      declare: 'fields' in plan && plan.fields,
    }
    expect(told[plan.kind]).toEqual(expected)
  },
)

it('the audit declares classes, reissues joins, reports undecidable chats and continues after a failure', async () => {
  const open = { T: 'G', S: 'did:me', ct: 'group' }
  const whole = { ...open, em: 'basic', im: 'open' }
  const cases: Record<string, { genesis?: object; unproven?: string[]; row?: Partial<ChatRow> }> = {
    sound: { genesis: whole },
    broken: {},
    open: { genesis: open, unproven: ['old', 'now'], row: { encryptionMode: 'basic' } },
    undecided: { genesis: open, unproven: ['now'] },
    unproven: { genesis: whole, unproven: ['old', 'now', 'foreign'] },
    theirs: { genesis: { ...open, S: 'did:other' } },
    unconfirmed: {},
    declared: { genesis: open, row: { classDeclarations: [{ em: 'basic', im: 'open' }] } },
    left: { row: { participation: { state: 'departed' } } },
  }
  // The key "foreign" is in neither field of myHotKeys, so the audit can only count it.
  const services = {
    myDid: 'did:me',
    myHotKeys: { current: 'now', all: new Set(['now', 'old']) },
    listChats: async () =>
      Object.entries(cases).map(([id, { row }]) => ({ id, name: '', ...row }) as ChatRow),
    rawGenesis: async (id) => cases[id]!.genesis as never,
    observedEncryption: async () => undefined,
    unprovenJoinKeys: async (id) => {
      if (id === 'broken') throw new Error('disk full')
      return cases[id]!.unproven ?? []
    },
    declareClass: vi.fn<ClassAuditServices['declareClass']>(),
    reissueJoin: vi.fn<ClassAuditServices['reissueJoin']>(),
  } satisfies ClassAuditServices

  const named = (id: string) => ({ chatId: id, title: id })
  // Nine chats are listed but eight inspected, because "left" is skipped before counting. "theirs"
  // has another creator and "unconfirmed" has no genesis, so both await the creator.
  expect(await auditChatClasses(services)).toEqual({
    inspected: 8,
    declared: 1,
    reissued: 2,
    awaitingCreator: 2,
    needsDecision: [{ ...named('undecided'), reason: 'em_unknown_locally' }],
    foreignKeys: [{ ...named('unproven'), keys: 1 }],
    failed: [{ ...named('broken'), reason: 'disk full' }],
  })
  // "now" is the current key and needs no extra proof, so only "old" is passed on. "open" is not
  // reissued as well, since its declaration carries the proofs.
  expect(services.declareClass.mock.calls).toEqual([['open', { em: 'basic', im: 'open' }, ['old']]])
  expect(services.reissueJoin.mock.calls).toEqual([
    ['undecided', []],
    ['unproven', ['old']],
  ])
})
