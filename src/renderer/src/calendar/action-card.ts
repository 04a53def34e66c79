import { defineAsyncComponent } from 'vue'

export { selectFirstField } from './editor/first-field.ts'

/** The card of an event, for screens of other features. It loads when it is shown. */
export const QorcalCard = defineAsyncComponent(() => import('./editor/action-card.vue'))
