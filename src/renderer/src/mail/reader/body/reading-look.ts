import { createGlobalState } from '@vueuse/core'
import { computed } from 'vue'
import { getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { themeState, useAppThemeDark } from '#renderer/core/preferences/theme.ts'
import type { FrameLook } from './frame-document.ts'

/**
 * The colours and the font of a mail, from the page's design tokens. Read once for all messages, as for each read the
 * browser computes the styles of the whole page.
 */
export const useReadingLook = createGlobalState(() => {
  const isDark = useAppThemeDark()
  return computed((): Omit<FrameLook, 'layout'> => {
    // Read to make the value depend on them: the tokens change with both.
    void [themeState.accent, uiLocale()]
    const tokens = getComputedStyle(document.documentElement)
    const [size, line, family] = ['--text-reading', '--line-reading', '--font-ui'].map(name =>
      tokens.getPropertyValue(name),
    )
    // The line height is a ratio, so that larger text of the mail gets larger lines.
    const font = `${size}/calc(${line} / ${size}) ${family}`
    return { theme: isDark.value ? 'dark' : 'light', colors: getEmailThemeColors(isDark.value), font }
  })
})
