// English texts that are loaded with the code that shows them. The frames of dialogs and settings
// import this module, so what uses them has these texts. `npm run check` finds code that lacks them.
// A test of a smaller part imports this module itself.
import { i18n } from '.'
import texts from './en-on-demand.json'

i18n.global.mergeLocaleMessage('en', texts)
