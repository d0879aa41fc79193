import type { ClassFields, ProtocolEvent } from '../types'

/** Maximum number of proven hot keys tracked per member of a chat. */
export const REGISTRY_KEYS_PER_DID_LIMIT = 64

/** The genesis events and hot key proofs collected from a chat's log. */
export interface KeyRegistry {
  /** Ids of the events already processed. */
  seen: Set<string>
  /**
   * Genesis events that match the chat id. Their signer still has to be confirmed against the
   * creator's keys.
   */
  genesis: ProtocolEvent[]
  /** DID → hot key → the cold key that signed it. */
  owned: Map<string, Map<string, string>>
  /** DID → hot keys that have signed an event from that DID. */
  possessed: Map<string, Set<string>>
  /** DID → hot keys that their holder has replaced by another one. */
  replaced: Map<string, Set<string>>
}

/**
 * Storage for a chat's class declarations. Must be a plain object, because the cache wrapper
 * spreads it.
 */
export interface ClassDeclarationSource {
  getClassDeclarations(chatId: string): Promise<ClassFields[]>
  addClassDeclaration(chatId: string, declaration: ClassFields): Promise<void>
}

const caches = new Set<ChatFactsCache>()

/**
 * Caches data derived from chat logs: confirmed genesis events, key proofs and class declarations.
 */
export class ChatFactsCache {
  readonly confirmedGenesisCache = new Map<string, string>()
  readonly keyProofRegistries = new Map<string, KeyRegistry>()
  readonly classDeclarationCache = new Map<string, ClassFields[]>()
  /**
   * Incremented on every invalidation, so that the result of a read that started earlier is not
   * cached.
   */
  chatFactsGeneration = 0

  constructor() {
    caches.add(this)
  }

  /** Clears the cached data of one chat, or of all chats if no id is given. */
  invalidate(chatId?: string): void {
    forget(this.confirmedGenesisCache, chatId)
    forget(this.keyProofRegistries, chatId)
    this.forgetClassDeclarations(chatId)
  }

  forgetClassDeclarations(chatId?: string): void {
    forget(this.classDeclarationCache, chatId)
    this.chatFactsGeneration++
  }

  /** Wraps a source so that its class declarations are cached. */
  withClassDeclarationCache<Source extends ClassDeclarationSource>(source: Source): Source {
    return {
      ...source,
      getClassDeclarations: async (chatId: string) => {
        const known = this.classDeclarationCache.get(chatId)
        if (known) return copiesOf(known)

        const generation = this.chatFactsGeneration
        const declarations = await source.getClassDeclarations(chatId)
        if (generation === this.chatFactsGeneration)
          this.classDeclarationCache.set(chatId, copiesOf(declarations))
        return copiesOf(declarations)
      },
      addClassDeclaration: async (chatId: string, declaration: ClassFields) => {
        this.forgetClassDeclarations(chatId)
        try {
          await source.addClassDeclaration(chatId, declaration)
        } finally {
          this.forgetClassDeclarations(chatId)
        }
      },
    }
  }
}

/** Copies the declarations, so that callers cannot modify the cached ones. */
const copiesOf = (declarations: readonly ClassFields[]): ClassFields[] =>
  declarations.map((declaration) => ({ ...declaration }))

function forget(cache: Map<string, unknown>, chatId: string | undefined): void {
  if (chatId === undefined) cache.clear()
  else cache.delete(chatId)
}

/** Invalidates a chat, or all chats, in every `ChatFactsCache` instance. */
export function invalidateChatFacts(chatId?: string): void {
  for (const cache of caches) cache.invalidate(chatId)
}
