import { type ComputedRef, computed, type InjectionKey, inject, type Ref } from 'vue'

/** The title of the row around a control. */
export const settingRowLabelKey: InjectionKey<Readonly<Ref<string>>> = Symbol('settingRowLabel')

/** Returns the name of a control: its own label, also an empty one, else the title of its row. */
export const useSettingLabel = (ownLabel: () => string | undefined): ComputedRef<string | undefined> => {
  const rowTitle = inject(settingRowLabelKey, undefined)
  return computed(() => ownLabel() ?? rowTitle?.value)
}
