// Inbox settings that this application shares with the backend: the promotional line below signatures, and
// the category tabs.

import { getLogger } from '#main/foundation/logger.ts'
import { filledText, recordOf, stringsIn, type WireRecord, wireBoolean } from '#shared/read-fields.ts'
import type { UnifiedCategorySettings } from '#shared/types/category-settings.ts'
import type { PromoSignatureChange, PromoSignatureSettings } from '#shared/types/promo-signature.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { unwrapAnswer } from '../transport/envelope.ts'

const PATH = '/api/vu-zodar/settings'

const log = getLogger('main')

/**
 * The switch and the list are inside `settings`, but the three texts are at the top level of the
 * answer. Whatever is missing or of the wrong type becomes undefined, so callers can tell "not
 * reported" from "off".
 */
const parsePromoSignature = (answer: WireRecord): PromoSignatureSettings => {
  const settings = recordOf(answer.settings)
  // Without an array the ids stay undefined rather than becoming an empty list, which would mean
  // that no account is disabled.
  const disabled = settings.promo_signature_disabled_accounts
  return {
    enabled: wireBoolean(settings.promo_signature_enabled),
    disabledAccountIds: Array.isArray(disabled) ? stringsIn(disabled) : undefined,
    campaignLine: filledText(answer.promo_signature_campaign_line),
    offHint: filledText(answer.promo_signature_off_hint),
    confirmLine: filledText(answer.promo_signature_confirm_line),
  }
}

/**
 * Fills in both fields, unlike the parser above. `{ enabled: 'true', categories: [1, 'a'] }` gives
 * `{ enabled: false, categories: ['a'] }`.
 */
const parseUnifiedCategories = (answer: WireRecord): UnifiedCategorySettings => {
  const section = recordOf(recordOf(answer.settings).unified_category_settings)
  return { enabled: section.enabled === true, categories: stringsIn(section.categories) }
}

/**
 * Ignores order and duplicates. `['a', 'b']` and `['b', 'a']` leave no difference; `['a', 'b']`
 * and `['a']` leave `b`, so they are not the same.
 */
const areSameIds = (one: readonly string[], other: readonly string[] = []): boolean =>
  new Set(one).symmetricDifference(new Set(other)).size === 0

/** Older servers ignore unknown settings and still report success. */
const assertEchoed = (isEchoed: boolean, action: string, key: string): void => {
  if (!isEchoed) throw new MailApiError({ message: `${action}: server did not echo ${key}` })
}

/**
 * Each method passes its own name as `action` to the transport and to `unwrapAnswer`, so that a
 * failure can be traced to the call.
 */
export const inboxSettings = ({ transport }: MailApi) => ({
  async getPromoSignatureSettings(): Promise<PromoSignatureSettings> {
    const action = 'getPromoSignatureSettings'
    return parsePromoSignature(unwrapAnswer(await transport.get(action, PATH), action))
  },

  async updatePromoSignatureSettings(change: PromoSignatureChange): Promise<PromoSignatureSettings> {
    const action = 'updatePromoSignatureSettings'
    const { enabled, disabledAccountIds } = change
    // Fields that the change leaves out are undefined here and do not appear in the JSON body, so
    // the server keeps their values.
    const client = await transport.put(action, PATH, {
      promo_signature_enabled: enabled,
      promo_signature_disabled_accounts: disabledAccountIds,
    })
    const saved = parsePromoSignature(unwrapAnswer(client, action))
    // An empty list is truthy and therefore still compared; only a change without a list skips the
    // check.
    const isListSaved = !disabledAccountIds || areSameIds(disabledAccountIds, saved.disabledAccountIds)
    // If the server leaves the switch out, `saved.enabled` is undefined, which differs from
    // `false` as well as from `true`.
    assertEchoed(enabled === undefined || saved.enabled === enabled, action, 'promo_signature_enabled')
    assertEchoed(isListSaved, action, 'promo_signature_disabled_accounts')
    // Logs the number of accounts, not their ids.
    log.info(`[MailApi] ${action} succeeded`, {
      enabled: saved.enabled,
      disabledCount: saved.disabledAccountIds?.length ?? 0,
    })
    return saved
  },

  async getUnifiedCategorySettings(): Promise<UnifiedCategorySettings> {
    const action = 'getUnifiedCategorySettings'
    return parseUnifiedCategories(unwrapAnswer(await transport.get(action, PATH), action))
  },

  async updateUnifiedCategorySettings(
    change: Partial<UnifiedCategorySettings>,
  ): Promise<UnifiedCategorySettings> {
    const action = 'updateUnifiedCategorySettings'
    const { enabled, categories } = change
    const client = await transport.patch(action, `${PATH}/unified_category_settings`, { enabled, categories })
    const saved = parseUnifiedCategories(unwrapAnswer(client, action))
    // An answer without the section is parsed as off, so a request to turn the tabs on fails for
    // `{}`.
    const isSaved = enabled === undefined || saved.enabled === enabled
    assertEchoed(isSaved, action, 'unified_category_settings.enabled')
    log.info(`[MailApi] ${action} succeeded`, { enabled: saved.enabled })
    return saved
  },
})
