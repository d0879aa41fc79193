import { defineComponent, h } from 'vue'

/**
 * Creates a minimal Vue wrapper for one of Ionic's form fields. Ionic's own wrappers all live in one
 * file, so using them would put these large components in the initial bundle. The component must
 * come from the same Ionic version as the official wrappers use, or the page loads Ionic twice.
 */
export const wrapIonicField = (tag: string, define: () => void) =>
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
