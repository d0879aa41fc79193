import { defineCustomElement as defineInput } from '@ionic/core/components/ion-input.js'
import { defineCustomElement as defineSelect } from '@ionic/core/components/ion-select.js'
import { defineCustomElement as defineOption } from '@ionic/core/components/ion-select-option.js'
import { defineComponent, h } from 'vue'

// Minimal Vue wrappers for Ionic's form fields. Ionic's own wrappers all live in one file, so using
// them would put these large components in the initial bundle. The components must come from the
// same Ionic version as the official wrappers use, or the page loads Ionic twice.

const fieldOf = (tag: string, define: () => void) =>
  defineComponent({
    inheritAttrs: false,
    setup(_, { attrs, slots }) {
      define()
      // Without this, Vue would listen for "ion-input" instead of "ionInput".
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
