import { createGlobalState } from '@vueuse/core'
import { computed } from 'vue'
import { getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { themeState, useAppThemeDark } from '#renderer/core/preferences/theme.ts'
import type { FrameLook } from './frame-document.ts'

/**
 * Colours and font of a mail, from the page's tokens. Read once for all messages: for each reading the browser works out
 * the styles of the whole page.
 */
export const useReadingLook = createGlobalState(() => {
  const isDark = useAppThemeDark()
  return computed((): Omit<FrameLook, 'layout'> => {
    // The tokens follow these two.
    void [themeState.accent, uiLocale()]
    const tokens = getComputedStyle(document.documentElement)
    const [size, line, family] = ['--text-reading', '--line-reading', '--font-ui'].map(name =>
      tokens.getPropertyValue(name),
    )
    // A ratio, so that larger text of the mail gets larger lines.
    const font = `${size}/calc(${line} / ${size}) ${family}`
    return { theme: isDark.value ? 'dark' : 'light', colors: getEmailThemeColors(isDark.value), font }
  })
})
