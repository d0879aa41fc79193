/*
 * Lets the user inspect and change the vault from the extension's own page. Each control is bound
 * through `on`, which runs its action, writes the outcome to the result field and then calls
 * `show` to redraw from storage. The page keeps no copy of the vault, so what it shows after an
 * action is what was stored.
 */
import { errorMessageOf } from '@/base/errors'
import { accountFileOf, vaultOf } from './account-file'
import { changeVault, type LockholdFaults, readVault } from './vault'

const element = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
  document.querySelector<Kind>(selector)!

const password = element('#password')
const result = element<HTMLOutputElement>('#result')

async function show(): Promise<void> {
  const { identity, isLocked, sites, pools, chats, faults } = await readVault()
  const contents = `${pools.length} pools, ${chats.length} chats`
  element<HTMLOutputElement>('#state').value = identity
    ? `${identity.name} (${identity.did}): ${contents}. Sites: ${sites.join(', ') || 'none'}`
    : 'No identity yet'
  element('#locked').checked = isLocked
  // A fault that was never stored counts as off.
  for (const box of faultBoxes()) box.checked = Boolean(faults[box.dataset.fault as FaultName])
}

type FaultName = keyof LockholdFaults
const faultBoxes = () => document.querySelectorAll<HTMLInputElement>('[data-fault]')

/** Runs an action when the element is used, and tells how it ended. */
function on(selector: string, event: string, action: () => Promise<string | void>): void {
  element(selector).addEventListener(event, () => {
    // Clears the old outcome first. `show` runs after a failure too, so a box whose change was not
    // stored goes back to its stored state.
    result.value = ''
    void action()
      .then((text) => (result.value = text ?? 'Done'))
      .catch((error: unknown) => (result.value = errorMessageOf(error) ?? String(error)))
      .then(show)
  })
}

on('#import', 'click', async () => {
  const file = element('#file').files?.[0]
  if (!file) return 'Choose a file first'
  // The file is opened before anything is stored, so a wrong password leaves the vault untouched.
  const imported = await vaultOf(await file.text(), password.value)
  // Replaces identity, pools and chats, and keeps sites, settings, lock and faults.
  await changeVault(() => imported)
  return `Imported ${imported.identity.name}`
})

on('#export', 'click', async () => {
  const text = await accountFileOf(await readVault(), password.value)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/octet-stream' }))
  link.download = 'kiv-account.kiv.json'
  link.click()
  URL.revokeObjectURL(link.href)
})

on('#locked', 'change', () => changeVault(() => ({ isLocked: element('#locked').checked })))
on('#forget-sites', 'click', () => changeVault(() => ({ sites: [] })))
// Every box is read at each change, because the new `faults` object replaces the old one; storing
// a single box would clear the others.
for (const { dataset } of faultBoxes())
  on(`[data-fault="${dataset.fault}"]`, 'change', () =>
    changeVault(() => ({
      faults: Object.fromEntries(
        [...faultBoxes()].map((box) => [box.dataset.fault, box.checked]),
      ) as LockholdFaults,
    })),
  )

void show()
