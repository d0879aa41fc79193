import { defineCustomElement as defineInput } from '@ionic/core/components/ion-input.js'
import { defineCustomElement as defineSelect } from '@ionic/core/components/ion-select.js'
import { defineCustomElement as defineOption } from '@ionic/core/components/ion-select-option.js'
import { fieldOf } from './field-of'

export const IonInput = fieldOf('ion-input', defineInput)
export const IonSelect = fieldOf('ion-select', defineSelect)
export const IonSelectOption = fieldOf('ion-select-option', defineOption)
