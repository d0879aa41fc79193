// Wires the ringtones to the account, whose devices share them.

import { accountPorts } from '@/account/ports'
import { logError } from '@/base/errors'
import { storagePorts } from '@/storage/ports'
import { getRingtoneLibrary } from '@/stores/ringtones'

const { refresh: refreshRingtones } = getRingtoneLibrary()

accountPorts.fill({ refreshRingtones })
storagePorts.fill({
  effects: {
    ...storagePorts.get().effects,
    // Not awaited, because the library itself may be the one that changes the setting.
    ringtones() {
      refreshRingtones().catch(logError('[Ringtones] The new choice was not taken over:'))
      return true
    },
  },
})

export const startRingtones = refreshRingtones
