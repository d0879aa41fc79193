/*
 * Exports three Ionic form fields, each made by wrapIonicField from a tag name and the define
 * function of that same element, so the two change together.
 */
import { defineCustomElement as defineInput } from '@ionic/core/components/ion-input.js'
import { defineCustomElement as defineSelect } from '@ionic/core/components/ion-select.js'
import { defineCustomElement as defineOption } from '@ionic/core/components/ion-select-option.js'
import { wrapIonicField } from './wrap-ionic-field'

export const IonInput = wrapIonicField('ion-input', defineInput)
export const IonSelect = wrapIonicField('ion-select', defineSelect)
export const IonSelectOption = wrapIonicField('ion-select-option', defineOption)
