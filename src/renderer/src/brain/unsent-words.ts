// What the user writes to the assistant is stored nowhere before it is sent. Whoever closes the page with such fields asks
// first.

import {
  type ComputedRef,
  computed,
  type InjectionKey,
  inject,
  onScopeDispose,
  provide,
  shallowReactive,
  watch,
} from 'vue'

const FIELDS: InjectionKey<Set<symbol>> = Symbol('fields with unsent words')

/** Called by the page. Answers whether one of its fields holds such words. */
export const provideUnsentWords = (): ComputedRef<boolean> => {
  const fields = shallowReactive(new Set<symbol>())
  provide(FIELDS, fields)
  return computed(() => fields.size > 0)
}

/** Called by a field. Not every page asks. */
export const reportUnsentWords = (hasWords: () => boolean): void => {
  const fields = inject(FIELDS, null)
  if (!fields) return
  const field = Symbol('field')
  watch(hasWords, isWritten => (isWritten ? fields.add(field) : fields.delete(field)), { immediate: true })
  onScopeDispose(() => fields.delete(field))
}
