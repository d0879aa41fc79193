/*
 * Combines a chat's confirmed genesis with the creator's later class declarations.
 * effectiveGenesis reads both and resolves the class, and classGate turns the result into either
 * usable facts or a refusal for the membership checks.
 */
import { isNonEmptyString } from '@/base/values'
import { CLASS_FIELDS, isDeclared } from '@/protocol/codes'
import { type ChatClassResult, resolveChatClass } from '@/protocol/trust/rules'
import type { ChatClassDeclaration, ProtocolEvent } from '@/protocol/types'
import { defer, type MembershipContext, type MembershipRefusal, refuse } from './membership-context'
import type { ClaimedKeys } from './facts'

type FactsContext = Pick<MembershipContext, 'facts' | 'storage'>

export interface EffectiveGenesis {
  /**
   * The confirmed genesis, with missing class fields filled in from the creator's later
   * declaration.
   */
  facts: ProtocolEvent
  cls: ChatClassResult
}

export async function effectiveGenesis(
  { facts, storage }: FactsContext,
  chatId: string,
  extra?: ClaimedKeys,
): Promise<EffectiveGenesis | undefined> {
  const genesis = await facts.genesisEvent(chatId, extra)
  if (!genesis) return undefined
  const declarations = await storage.getClassDeclarations(chatId)
  const cls = resolveChatClass(genesis, declarations)
  const [first] = declarations
  // An unresolved class leaves the genesis as it was signed, so fields from conflicting
  // declarations never reach the facts.
  if (!cls.ok || !first) return { facts: genesis, cls }

  const completed = { ...genesis }
  // The genesis takes precedence: a declaration only fills gaps. A genesis with ct "group" and im
  // "open" plus a declared em "basic" gives all three.
  for (const field of CLASS_FIELDS)
    if (!isDeclared(completed[field]) && isNonEmptyString(first[field]))
      completed[field] = first[field]
  return { facts: completed, cls }
}

export type ClassGate =
  | { ok: true; facts: ProtocolEvent; declaration: ChatClassDeclaration }
  | { ok: false; refusal: MembershipRefusal }

/**
 * Returns the chat's class (form, encryption and invite mode), or a refusal if it is unknown or
 * invalid.
 */
export async function classGate(context: FactsContext, chatId: string): Promise<ClassGate> {
  const genesis = await effectiveGenesis(context, chatId)
  if (!genesis) return { ok: false, refusal: defer('genesis_unknown') }
  const { facts, cls } = genesis
  if (cls.ok) return { ok: true, facts, declaration: cls.declaration }
  // A missing field may still be declared, so the event is deferred for another try. Any other
  // reason is a final refusal.
  const isOpen = cls.reason.endsWith('_missing')
  return { ok: false, refusal: isOpen ? defer('class_unknown') : refuse('chat_class_invalid') }
}
