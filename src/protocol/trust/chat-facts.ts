import type { ClassFields, ProtocolEvent } from '../types'

/** At most so many proven hot keys count for one member of a chat. */
export const REGISTRY_KEYS_PER_DID_LIMIT = 64

/** What a chat's log tells of its founding, and proves about its members' hot keys. */
export interface KeyRegistry {
  /** Events already read. */
  seen: Set<string>
  /** Genesis events that fit the chat's id. Whose they are, the creator's keys must tell. */
  genesis: ProtocolEvent[]
  /** DID → hot key → the cold key that vouches for it. */
  owned: Map<string, Map<string, string>>
  /** DID → hot keys that signed an event of that DID. */
  possessed: Map<string, Set<string>>
}

/** Reads and writes a chat's class declarations, as a plain record of functions. */
export interface ClassDeclarationSource {
  getClassDeclarations(chatId: string): Promise<ClassFields[]>
  addClassDeclaration(chatId: string, declaration: ClassFields): Promise<void>
}

const caches = new Set<ChatFactsCache>()

/** What was already learned from the logs of chats. */
export class ChatFactsCache {
  readonly confirmedGenesisCache = new Map<string, string>()
  readonly keyProofRegistries = new Map<string, KeyRegistry>()
  readonly classDeclarationCache = new Map<string, ClassFields[]>()
  /** Rises with every invalidation: an answer that began under another number is not kept. */
  chatFactsGeneration = 0

  constructor() {
    caches.add(this)
  }

  /** Forgets one chat, or all of them. */
  invalidate(chatId?: string): void {
    forget(this.confirmedGenesisCache, chatId)
    forget(this.keyProofRegistries, chatId)
    this.forgetClassDeclarations(chatId)
  }

  forgetClassDeclarations(chatId?: string): void {
    forget(this.classDeclarationCache, chatId)
    this.chatFactsGeneration++
  }

  /** The same source, whose declarations are read once. */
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

/** No caller can change what is remembered. */
const copiesOf = (declarations: readonly ClassFields[]): ClassFields[] =>
  declarations.map((declaration) => ({ ...declaration }))

function forget(cache: Map<string, unknown>, chatId: string | undefined): void {
  if (chatId === undefined) cache.clear()
  else cache.delete(chatId)
}

/** Reaches every cache: whoever clears a chat need not know who remembers it. */
export function invalidateChatFacts(chatId?: string): void {
  for (const cache of caches) cache.invalidate(chatId)
}
