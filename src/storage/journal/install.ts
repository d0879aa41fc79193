// The page imports this module first, so that anything other modules log while loading is recorded.
import { installPageJournal } from './journal'
import { APP_VERSION } from './version'

const PAGE_LOADS = 'kiv.pageLoads'

installPageJournal({ console, window, document, version: APP_VERSION, loadNumber: nextPageLoad })

function nextPageLoad(): number {
  try {
    const load = (Number(localStorage.getItem(PAGE_LOADS)) || 0) + 1
    localStorage.setItem(PAGE_LOADS, String(load))
    return load
  } catch {
    return 0 // localStorage is blocked
  }
}
