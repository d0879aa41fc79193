import { defineCustomElement as defineInput } from '@ionic/core/components/ion-input.js'
import { defineCustomElement as defineSelect } from '@ionic/core/components/ion-select.js'
import { defineCustomElement as defineOption } from '@ionic/core/components/ion-select-option.js'
import { defineComponent, h } from 'vue'

// All that the kit wraps for Vue stands in one file, which is in the first load with whatever is used
// anywhere. These fields are large, and arrive with the dialogs that have them. They must be of the
// version that the wrappers ask for, or the page loads two kits.

const fieldOf = (tag: string, define: () => void) =>
  defineComponent({
    inheritAttrs: false,
    setup(_, { attrs, slots }) {
      define()
      // Otherwise listeners would wait for "ion-input", not for "ionInput".
      const exact = (key: string) => key.replace(/^onIon/, 'on:ion')
      return () =>
        h(
          tag,
          Object.fromEntries(Object.entries(attrs).map(([key, value]) => [exact(key), value])),
          slots.default?.(),
        )
    },
  })

export const IonInput = fieldOf('ion-input', defineInput)
export const IonSelect = fieldOf('ion-select', defineSelect)
export const IonSelectOption = fieldOf('ion-select-option', defineOption)
