/*
 * Gathers the account modules behind one Pinia store that keeps no state of its own. The getters
 * wrap the modules' functions in `computed`, so they update only as far as those functions read
 * reactive state. Most actions that are needed early are passed on directly, while those that
 * change an identity or its images go through `lazyAction`, which imports their module when one is
 * called.
 */
import { defineStore } from 'pinia'
import { computed } from 'vue'
import {
  currentIdentity,
  identityPending,
  importIncomplete,
  localUser,
  ownIdentities,
} from '@/account/current-user'
import {
  createAvatar,
  validateAvatarDescription,
  validateAvatarName,
} from '@/account/identity/create-avatar'
import {
  hasStorageFailed,
  initialize,
  isInitialized,
  loadAvatars,
} from '@/account/identity/identities'
import { adoptSettings, reloadUser, updateActivity } from '@/account/device-owner'
import {
  bindAvatarToChat,
  defaultIdentity,
  getAvatarForChat,
  switchToAvatar,
} from '@/account/identity/chat-avatars'
import { sortAvatars } from '@/account/identity/sort-avatars'

/** Changing an identity needs the messaging engine, so these actions load on first use. */
const loadActions = () => import('@/account/identity/avatar-actions')
/**
 * Taken from the import's type alone, which loads nothing at run time. It limits `lazyAction` to
 * names that the module exports.
 */
type Actions = Awaited<ReturnType<typeof loadActions>>

/**
 * Returns a wrapper that waits for the module and then calls the named action with the same
 * arguments. Later calls get the already loaded module. If loading fails, the caller's promise is
 * rejected, just as when the action itself fails. A synchronous action must not be added this way:
 * the cast would hide that callers receive a promise.
 */
const lazyAction = <Name extends keyof Actions>(name: Name) =>
  // Safe: every action is async, so the wrapper has the same signature.
  (async (...args: unknown[]) =>
    Reflect.apply((await loadActions())[name], undefined, args)) as Actions[Name]

/** The local user and their identities (avatars). */
export const useAvatarStore = defineStore('avatar', () => ({
  localUser: computed(localUser),
  avatars: computed(ownIdentities),
  currentAvatar: computed(currentIdentity),
  defaultAvatar: computed(defaultIdentity),
  sortedAvatars: computed(() => sortAvatars(ownIdentities())),
  hasAvatars: computed(() => ownIdentities().length > 0),
  /** Until this is true, it is unknown whether an identity exists. */
  isInitialized: computed(isInitialized),
  hasStorageFailed: computed(hasStorageFailed),
  identityPending: computed(identityPending),
  importIncomplete: computed(importIncomplete),

  initialize,
  loadAvatars,
  createAvatar,
  validateAvatarName,
  validateAvatarDescription,
  switchToAvatar,
  getAvatarForChat,
  bindAvatarToChat,
  adoptSettings,
  reloadUser,
  updateActivity,

  updateAvatar: lazyAction('updateAvatar'),
  deleteAvatar: lazyAction('deleteAvatar'),
  setDefaultAvatar: lazyAction('setDefaultAvatar'),
  setAvatarLanguage: lazyAction('setAvatarLanguage'),
  setAvatarImage: lazyAction('setAvatarImage'),
  removeAvatarImage: lazyAction('removeAvatarImage'),
  rememberAvatarImage: lazyAction('rememberAvatarImage'),
  getAvatarImageGallery: lazyAction('getAvatarImageGallery'),
  setAvatarImageFromGallery: lazyAction('setAvatarImageFromGallery'),
  deleteGalleryImage: lazyAction('deleteGalleryImage'),
}))
