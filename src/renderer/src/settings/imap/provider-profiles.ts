// Describes for each provider how its accounts are connected: what to do there first, what the password field takes,
// and where the provider itself explains it.

import { type ImapProfile, imapProfileLabel } from '#shared/mail/imap-profiles.ts'

export type HelpLinkType = 'official_guide' | 'provider_settings'

export type ImapConnectPrepItem = Readonly<{
  id: string
  titleKey: string
  detailKey: string
  /** A page of the provider that helps with this. */
  url: string | null
  linkType?: HelpLinkType
  linkLabelKey?: string
}>

export type ImapConnectProfile = Readonly<{
  profile: ImapProfile
  /** The part of its message keys that names it. Two brands of one service share it. */
  slug: string
  brandName: string
  prepareDescriptionKey: string
  prepItems: readonly ImapConnectPrepItem[]
  credentialLabelKey: string
  credentialNoteKey: string
  pauseBodyKey: string
  successBodyKey: string
  emailPlaceholder: string
  /**
   * What the password field takes. Blanks around an app password or a code come from copying, but any other password
   * may contain them.
   */
  credentialKind: 'app_password' | 'authorization_code' | 'provider_credential'
  /** The user types the servers. */
  showsCustomEndpoints: boolean
}>

export type ImapConnectOfficialLink = Readonly<{
  url: string
  linkType: HelpLinkType
  labelKey: string
  sourceItemId: string
}>

const KEY_ROOT = 'settings.accounts.imapConnect'
const LINK_KEYS = {
  official_guide: `${KEY_ROOT}.officialGuide`,
  provider_settings: `${KEY_ROOT}.providerSettings`,
} as const satisfies Record<HelpLinkType, string>

type Preparation = Readonly<{ id: string; linkType?: HelpLinkType; url?: string }>
type Description = Readonly<{
  slug: string
  emailPlaceholder: string
  credentialKind?: ImapConnectProfile['credentialKind']
  preparations: readonly Preparation[]
}>

const settings = (id: string, url: string): Preparation => ({ id, linkType: 'provider_settings', url })
const guide = (id: string, url: string): Preparation => ({ id, linkType: 'official_guide', url })

const WORKS: Description = {
  slug: 'works',
  emailPlaceholder: 'name@company.com',
  preparations: [
    guide('enableImap', 'https://help.worksmobile.com'),
    settings('createPassword', 'https://mail.worksmobile.com'),
  ],
}

const daum = (emailPlaceholder: string): Description => ({
  slug: 'daum',
  emailPlaceholder,
  preparations: [
    settings('enableImap', 'https://mail.daum.net'),
    guide('createPassword', 'https://cs.daum.net'),
  ],
})

const GENERAL_ADVICE: Description = {
  slug: 'generic',
  emailPlaceholder: 'name@example.com',
  credentialKind: 'provider_credential',
  preparations: [{ id: 'enableImap' }, { id: 'prepareCredential' }],
}

const KNOWN_PROFILES: Readonly<Partial<Record<ImapProfile, Description>>> = {
  custom: { ...GENERAL_ADVICE, slug: 'custom' },
  icloud: {
    slug: 'icloud',
    emailPlaceholder: 'name@icloud.com',
    preparations: [
      guide('twoFactor', 'https://support.apple.com/102660'),
      settings('createPassword', 'https://account.apple.com'),
    ],
  },
  naver: {
    slug: 'naver',
    emailPlaceholder: 'name@naver.com',
    preparations: [
      settings('enableImap', 'https://mail.naver.com'),
      guide('createPassword', 'https://help.naver.com'),
    ],
  },
  naver_works: WORKS,
  line_works: WORKS,
  daum: daum('name@daum.net'),
  hanmail: daum('name@hanmail.net'),
  kakao: {
    slug: 'kakao',
    emailPlaceholder: 'name@kakao.com',
    preparations: [
      settings('enableImap', 'https://mail.kakao.com'),
      guide('createPassword', 'https://cs.kakao.com'),
    ],
  },
  yahoo_app_password: {
    slug: 'yahoo',
    emailPlaceholder: 'name@yahoo.com',
    preparations: [settings('createPassword', 'https://login.yahoo.com/account/security')],
  },
  yahoo_jp: {
    slug: 'yahooJapan',
    emailPlaceholder: 'name@yahoo.co.jp',
    credentialKind: 'provider_credential',
    preparations: [
      settings('enableImap', 'https://mail.yahoo.co.jp'),
      guide('prepareCredential', 'https://support.yahoo-net.jp'),
    ],
  },
}

/** Whether there is advice for exactly this provider. */
export const hasGuidedSetup = (profile: ImapProfile): boolean =>
  profile !== 'custom' && profile in KNOWN_PROFILES

/** Returns the description of a provider. One without advice of its own gets what is true for most. */
export const getImapConnectProfile = (profile: ImapProfile): ImapConnectProfile => {
  const known = KNOWN_PROFILES[profile]
  const { slug, emailPlaceholder, credentialKind = 'app_password', preparations } = known ?? GENERAL_ADVICE
  const keys = `${KEY_ROOT}.providers.${slug}`
  return {
    profile,
    slug,
    brandName: known ? imapProfileLabel(profile) : profile,
    prepareDescriptionKey: `${keys}.prepareDescription`,
    prepItems: preparations.map(({ id, linkType, url = null }) => ({
      id,
      titleKey: `${keys}.prep.${id}.title`,
      detailKey: `${keys}.prep.${id}.detail`,
      url,
      ...(linkType && { linkType, linkLabelKey: LINK_KEYS[linkType] }),
    })),
    credentialLabelKey: `${keys}.credentialLabel`,
    credentialNoteKey: `${keys}.credentialNote`,
    pauseBodyKey: `${keys}.pauseBody`,
    successBodyKey: `${keys}.successBody`,
    emailPlaceholder,
    credentialKind,
    showsCustomEndpoints: profile === 'custom',
  }
}

/** Lists each linked page once, at the first preparation that names it. */
export const uniqueImapConnectOfficialLinks = ({
  prepItems,
}: Pick<ImapConnectProfile, 'prepItems'>): readonly ImapConnectOfficialLink[] => {
  const links = new Map<string, ImapConnectOfficialLink>()
  for (const { id, url, linkType = 'official_guide', linkLabelKey = LINK_KEYS.official_guide } of prepItems)
    if (url?.startsWith('https://') && !links.has(url))
      links.set(url, { url, linkType, labelKey: linkLabelKey, sourceItemId: id })
  return [...links.values()]
}
