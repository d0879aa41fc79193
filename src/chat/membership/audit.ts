import { isNonEmptyString } from '@/base/values'
import { isDeclared } from '@/protocol/codes'
import { errorMessageOf } from '@/base/errors'
import {
  checkClassDeclaration,
  fixedInviteMode,
  isChatForm,
  isEncryptionMode,
  parseGenesisClass,
  resolveChatClass,
} from '@/protocol/trust/rules'
import type { ClassFields, ProtocolEvent } from '@/protocol/types'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'

// Chats created by old versions may have an incomplete class (form, encryption and invite mode), or
// join events signed with unproven keys. Other members reject both, so this audit repairs what it
// can.

export type DeclarationPlan =
  | { kind: 'not_needed' }
  | { kind: 'needs_decision'; reason: string }
  | { kind: 'declare'; fields: ClassFields }

const needsDecision = (reason: string): DeclarationPlan => ({ kind: 'needs_decision', reason })

/** Works out which class fields the creator should declare because the genesis omitted them. */
export function planClassDeclaration(
  genesis: ClassFields,
  local: { encryptionMode?: unknown; targetDid?: unknown },
  observed?: string,
): DeclarationPlan {
  if (parseGenesisClass(genesis).ok) return { kind: 'not_needed' }
  const { ct, im, td } = genesis
  if (!isDeclared(ct)) return needsDecision('ct_missing')
  if (!isChatForm(ct)) return needsDecision('ct_unknown')

  const fields: ClassFields = {}
  if (!isDeclared(genesis.em)) {
    if (!isEncryptionMode(local.encryptionMode)) return needsDecision('em_unknown_locally')
    if (observed && observed !== local.encryptionMode) return needsDecision('em_mismatch')
    fields.em = local.encryptionMode
  }
  const em = fields.em ?? genesis.em
  if (!isDeclared(im) && isEncryptionMode(em)) fields.im = fixedInviteMode(em) ?? 'open'
  if (ct === 'direct' && !isDeclared(td)) {
    if (!isNonEmptyString(local.targetDid)) return needsDecision('td_unknown_locally')
    fields.td = local.targetDid
  }
  const checked = checkClassDeclaration(genesis, fields)
  return checked.ok ? { kind: 'declare', fields } : needsDecision(checked.reason)
}

/** What to do about the hot keys that our DID has joined a chat with and not proven to be its own. */
export interface ReissuePlan {
  /** Whether to join again with proofs, because this device holds some of the keys. */
  reissue: boolean
  /** The earlier keys for which that join brings proofs. */
  keyProofsFor: string[]
  /** The keys that this device does not hold, and so cannot prove. */
  foreign: string[]
}

export function reissuePlan(
  unproven: readonly string[],
  ownKeys: ReadonlySet<string>,
  currentKey: string,
): ReissuePlan {
  const own = unproven.filter((key) => ownKeys.has(key))
  return {
    reissue: own.length > 0,
    keyProofsFor: own.filter((key) => key !== currentKey),
    foreign: unproven.filter((key) => !ownKeys.has(key)),
  }
}

export interface ClassAuditServices {
  myDid: string
  myHotKeys: { current: string; all: ReadonlySet<string> }
  listChats(): Promise<readonly ChatRow[]>
  /** Resolves to undefined if the genesis cannot be confirmed, even with our own keys. */
  rawGenesis(chatId: string): Promise<ProtocolEvent | undefined>
  /** The encryption mode that the chat's messages actually used. */
  observedEncryption(chatId: string): Promise<string | undefined>
  unprovenJoinKeys(chatId: string, did: string): Promise<readonly string[]>
  declareClass(
    chatId: string,
    fields: ClassFields,
    keyProofsFor: readonly string[],
  ): Promise<unknown>
  reissueJoin(chatId: string, keyProofsFor: readonly string[]): Promise<unknown>
  /** Called for each chat that needs no repair, now or after the next start. */
  noteSound?(chatId: string): void
}

interface AuditedChat {
  chatId: string
  title: string
}

export interface ClassAuditReport {
  inspected: number
  declared: number
  reissued: number
  awaitingCreator: number
  needsDecision: (AuditedChat & { reason: string })[]
  foreignKeys: (AuditedChat & { keys: number })[]
  failed: (AuditedChat & { reason: string })[]
}

/**
 * Audits every chat that the user has not left. A chat that fails is listed in the report and does
 * not stop the rest.
 */
export async function auditChatClasses(services: ClassAuditServices): Promise<ClassAuditReport> {
  const report: ClassAuditReport = {
    inspected: 0,
    declared: 0,
    reissued: 0,
    awaitingCreator: 0,
    needsDecision: [],
    foreignKeys: [],
    failed: [],
  }
  for (const chat of await services.listChats()) {
    if (chatIsLeft(chat)) continue
    report.inspected++
    try {
      await auditChat(services, chat, report)
    } catch (error) {
      report.failed.push({ ...nameOf(chat), reason: errorMessageOf(error) ?? String(error) })
    }
  }
  return report
}

const nameOf = ({ id, name }: ChatRow): AuditedChat => ({ chatId: id, title: name || id })

async function auditChat(
  services: ClassAuditServices,
  chat: ChatRow,
  report: ClassAuditReport,
): Promise<void> {
  const { myDid, myHotKeys } = services
  const unproven = await services.unprovenJoinKeys(chat.id, myDid)
  const { reissue, keyProofsFor, foreign } = reissuePlan(unproven, myHotKeys.all, myHotKeys.current)
  if (foreign.length) report.foreignKeys.push({ ...nameOf(chat), keys: foreign.length })

  const plan = await planFor(services, chat)
  if (plan.kind === 'awaits_creator') report.awaitingCreator++
  if (plan.kind === 'needs_decision')
    report.needsDecision.push({ ...nameOf(chat), reason: plan.reason })
  if (plan.kind === 'declare') {
    await services.declareClass(chat.id, plan.fields, keyProofsFor)
    report.declared++
  } else if (reissue) {
    // Only needed without a declaration, which carries the key proofs itself.
    await services.reissueJoin(chat.id, keyProofsFor)
    report.reissued++
  } else if (plan.kind === 'not_needed' && !foreign.length) services.noteSound?.(chat.id)
}

async function planFor(
  services: ClassAuditServices,
  { id, classDeclarations, encryptionMode, targetDid }: ChatRow,
): Promise<DeclarationPlan | { kind: 'awaits_creator' }> {
  const genesis = await services.rawGenesis(id)
  if (!genesis) return { kind: 'awaits_creator' }
  if (parseGenesisClass(genesis).ok) return { kind: 'not_needed' }
  if (classDeclarations?.length) {
    const cls = resolveChatClass(genesis, classDeclarations)
    return cls.ok ? { kind: 'not_needed' } : needsDecision(cls.reason)
  }
  if (genesis.S !== services.myDid) return { kind: 'awaits_creator' }
  const observed = await services.observedEncryption(id)
  return planClassDeclaration(genesis, { encryptionMode, targetDid }, observed)
}
