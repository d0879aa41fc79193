// Imported first by the page: what other modules log while they load is kept too.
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
    return 0 // local storage is closed to this page
  }
}
