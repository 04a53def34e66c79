import type { IconName } from '#renderer/core/icons.ts'

/** A colour to choose. An empty key means no colour. */
export type ColorSwatch = Readonly<{ key: string; hex: string; label: string }>

export type ContextMenuItem = Readonly<{
  /** Tells the items of a menu apart. */
  action: string
  icon: IconName
  i18nKey: string
  i18nParams?: Readonly<Record<string, string | number>>
  /** Shown as it is, instead of the message. */
  label?: string
  separatorBefore?: boolean
  disabled?: boolean
  disabledReasonKey?: string
  danger?: boolean
  /** Opens a further menu beside the item, which the owner shows. */
  submenu?: boolean
  /** Opens a choice of colours below the item. */
  colorPicker?: Readonly<{
    swatches: readonly ColorSwatch[]
    selectedKey: string
    showClear?: boolean
    /** A change is being saved. */
    busy?: boolean
  }>
}>
