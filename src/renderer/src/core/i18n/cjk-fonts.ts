// Chinese, Japanese and Korean share characters that each writes in its own way. Which one a reader expects follows the
// UI language, else the languages of the system.

export type CjkPreference = 'ja' | 'ko' | 'zh-Hans' | 'zh-Hant'

/** Font families to list after the Latin ones. */
export const CJK_FONT_STACKS: Readonly<Record<CjkPreference, string>> = {
  ja: '"Hiragino Sans", "Hiragino Kaku Gothic ProN", "Yu Gothic UI", Meiryo, "Noto Sans CJK JP", "Noto Sans JP"',
  ko: '"Apple SD Gothic Neo", "Malgun Gothic", "Noto Sans CJK KR", "Noto Sans KR"',
  'zh-Hans': '"PingFang SC", "Hiragino Sans GB", "Microsoft YaHei", "Noto Sans CJK SC", "Noto Sans SC"',
  'zh-Hant': '"PingFang TC", "Microsoft JhengHei", "Noto Sans CJK TC", "Noto Sans TC"',
}

const ZH_HANT_REGIONS: readonly string[] = ['tw', 'hk', 'mo']

export const localeToCjkPref = (tag: string): CjkPreference | null => {
  const [language, ...subtags] = tag.toLowerCase().split('-')
  if (language === 'ja' || language === 'ko') return language
  if (language !== 'zh') return null
  const script = subtags.find(subtag => subtag === 'hant' || subtag === 'hans')
  if (script) return script === 'hant' ? 'zh-Hant' : 'zh-Hans'
  return subtags.some(subtag => ZH_HANT_REGIONS.includes(subtag)) ? 'zh-Hant' : 'zh-Hans'
}

export const resolveCjkPref = (
  uiLocale: string,
  systemLanguages: readonly string[],
): CjkPreference | null => {
  for (const tag of [uiLocale, ...systemLanguages]) {
    const preference = localeToCjkPref(tag)
    if (preference) return preference
  }
  return null
}
