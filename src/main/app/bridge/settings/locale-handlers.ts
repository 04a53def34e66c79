/*
 * Changes the language of the application, either for the running process alone or stored as the
 * user's choice. Both ways end in `applyLocale`, but a choice to be stored gets there only after
 * the write has succeeded, and is then announced to the other windows.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { setMainLocale } from '#main/foundation/translations.ts'
import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { answer } from '../envelope.ts'
import { pushEvent } from '../push-event.ts'
import { renewReadyValues } from '../ready-values.ts'
import type { HandlersOf } from '../registrar.ts'
import { settleConfigWrite } from './config-writes.ts'

export type LocaleServices = Readonly<{
  /**
   * `getLocale` and `getKeybindings` are not called here: the services go on to `renewReadyValues`
   * as a whole.
   */
  config: Pick<UserConfigStore, 'getLocale' | 'setLocale' | 'getKeybindings'>
  windows: () => readonly PlatformWindow[]
}>

/** Stores the user's language, and returns whether that has worked. Only then does the main process use it too. */
export const storeLocale = async (
  services: LocaleServices,
  window: PlatformWindow,
  locale: string,
): Promise<boolean> => {
  const isStored = await settleConfigWrite('locale', services.config.setLocale(locale))
  if (isStored) {
    applyLocale(services, locale)
    // The window that asked already knows its choice, so it is left out.
    const others = services.windows().filter(other => other !== window)
    pushEvent(others, 'locale', 'onChosen', locale)
  }
  return isStored
}

const applyLocale = (services: LocaleServices, locale: string): void => {
  setMainLocale(locale)
  renewReadyValues(services)
  getLogger('main').info('[App] Locale changed', { locale })
}

export const localeHandlers = (services: LocaleServices) =>
  ({
    change: (window, locale, { persist }) =>
      answer(async () => {
        // Without `persist` nothing is written and no `onChosen` is sent.
        if (!persist) return applyLocale(services, locale)
        // The callback's result carries no boolean, so a failed write has to be thrown to reach
        // `answer`.
        if (!(await storeLocale(services, window, locale))) throw new Error('not_stored')
      }),
  }) satisfies HandlersOf<'locale'>
