// Which form of a text goes with a count, in languages with more than two: "1 письмо | 2 письма | 5 писем".

type PluralRule = (count: number, forms: number, ownRule?: PluralRule) => number

const ONE = 0
const FEW = 1
const MANY = 2

const lastDigits = (count: number) => {
  const whole = Math.trunc(Math.abs(count))
  return { whole, last: whole % 10, lastTwo: whole % 100 }
}

const isFew = (count: number): boolean => {
  const { last, lastTwo } = lastDigits(count)
  return last >= 2 && last <= 4 && (lastTwo < 12 || lastTwo > 14)
}

/** Applies the rule to texts with all forms of the language. Any other text follows the rule of English. */
const withForms =
  (ownForms: number, rule: (count: number) => number): PluralRule =>
  (count, forms, ownRule) => {
    if (forms === ownForms) return rule(count)
    if (ownRule) return ownRule(count, forms)
    const size = Math.abs(count)
    return forms === 2 ? Number(size !== 1) : Math.min(size, 2)
  }

export const russianPluralIndex = withForms(3, count => {
  const { last, lastTwo } = lastDigits(count)
  if (last === 1 && lastTwo !== 11) return ONE
  return isFew(count) ? FEW : MANY
})

export const polishPluralIndex = withForms(3, count => {
  if (lastDigits(count).whole === 1) return ONE
  return isFew(count) ? FEW : MANY
})

const arabicRules = new Intl.PluralRules('ar')
const ARABIC_FORMS: readonly string[] = ['one', 'two', 'few']

/** The forms stand for one, two, few (such as 3 to 10), and all other counts. */
export const arabicPluralIndex = withForms(4, count => {
  const form = ARABIC_FORMS.indexOf(arabicRules.select(count))
  return form < 0 ? ARABIC_FORMS.length : form
})

export const PLURAL_RULES = {
  'ar-EG': arabicPluralIndex,
  'pl-PL': polishPluralIndex,
  'ru-RU': russianPluralIndex,
} as const
