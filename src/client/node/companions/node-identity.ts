/*
 * Mirrors the profile held by a local node into the page's list of identities, which then has at
 * most one entry. After `follow`, the gate's changes and the profile watch drive the updates,
 * while `create` sets up an empty node if needed, asks for a profile and adopts the answer. Both
 * paths end in `adopt`, which replaces the whole list.
 */
import {
  identityPending,
  ownIdentities,
  setIdentityPending,
  setImportIncomplete,
} from '@/account/current-user'
import { applyIdentityChange } from '@/account/identity/identities'
import type { NodeIdentity } from '@/account/ports'
import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { purgeWindowKeysOnNode } from '@/keys/identity/hot-key-lifecycle'
import { RefusedError } from '@/locales/refusal-words'
import { isLanguageTag } from '@/protocol/codes'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import type { NodeClient, ProfileSelf, ViewValues } from '../../contract/types'
import type { NodeGate } from '../session/gate'

export interface NodeIdentityDeps {
  client: Pick<NodeClient, 'watch' | 'command'>
  gate: Pick<NodeGate, 'state' | 'initialize' | 'onChange' | 'profileExpected'>
  db: ChatDatabase
  /** Called when the node that held the identity has come back empty. */
  onErased: () => void
}

/** Shows the node's profile as the page's only identity. */
export function createNodeIdentity({ client, gate, db, onErased }: NodeIdentityDeps): NodeIdentity {
  // Stands in as the local user's id until `follow` supplies the real one, so `follow` should come
  // before an identity is adopted.
  let owner = 'node'
  let purgedFor: string | undefined

  function adopt(self: ProfileSelf): AvatarRow {
    // Must be read before the list is replaced, or the time of last use would be lost.
    const known = ownIdentities()[0]
    const identity = {
      ...toIdentity(self, owner),
      ...omitNullish({ lastUsedAt: known?.lastUsedAt }),
    }
    applyIdentityChange([identity])
    setIdentityPending(false)
    // Keys from before the page had a node. Those of an identity that the node lacks are kept.
    if (purgedFor !== self.id)
      purgeWindowKeysOnNode(db, [self.id]).catch(logError('[Ключи окна] не вычищены:'))
    // Set without waiting for the purge, so that successive updates of one profile start it once.
    purgedFor = self.id
    return identity
  }

  return {
    follow(localUserId) {
      owner = localUserId
      gate.onChange(({ kind }) => {
        // An empty node while the page still shows an identity means that the profile is gone. The
        // list is cleared first, so `onErased` and the pending check below already see no
        // identity.
        if (kind === 'uninitialized' && ownIdentities().length) {
          applyIdentityChange([])
          onErased()
        }
        // Pending means that a profile is expected but has not arrived.
        const isPending = gate.profileExpected() && !ownIdentities().length
        if (isPending !== identityPending()) setIdentityPending(isPending)
      })
      const onProfile = ({ self, importIncomplete }: ViewValues['profile']): void => {
        setImportIncomplete(importIncomplete === true)
        if (self?.id) adopt(self)
        else applyIdentityChange([])
      }
      client.watch('profile', {}, onProfile, { origin: 'auto' })
    },

    async create(name, language, lockPassword) {
      if (language && !isLanguageTag(language)) throw new Error('Not a BCP 47 language tag')
      // An empty node has to be initialized before it is asked for a profile; a refusal throws and
      // the command is not sent.
      if (gate.state().kind === 'uninitialized') await initialize(gate, lockPassword)
      const answer = await client.command('profile.create', {
        name,
        ...(language && { lang: language }),
      })
      if (!answer.ok) throw new RefusedError(answer)
      // Adopts the answer at once, so the caller need not wait for the profile watch.
      return adopt(answer.value.self)
    },
  }
}

/** Sets the empty node up under its lock password. */
async function initialize(gate: Pick<NodeGate, 'initialize'>, password = ''): Promise<void> {
  // Without a password the node is not even asked.
  const refusal = password ? await gate.initialize(password) : { code: 'password_required' }
  if (refusal) throw new RefusedError(refusal)
}

function toIdentity({ id, name, image, lang }: ProfileSelf, localUserId: string): AvatarRow {
  return {
    id,
    did: id,
    name,
    localUserId,
    // The keys stay in the node.
    coldKeyId: '',
    currentHotKeyId: '',
    createdAt: new Date(0),
    isDefault: true,
    ...omitNullish({ image: image || undefined, language: lang || undefined }),
  }
}
