import { type JudgedEmail, judgeRelevance } from './search-judge.ts'

export type Category = Readonly<{ id: string; name: string }>

/**
 * Chooses the folder for a message: the one by whose name a search would find it. The best match wins, then
 * the first.
 */
export const chooseCategory = (email: Omit<JudgedEmail, 'preview'>, categories: readonly Category[]) => {
  const fits = categories.map(({ id, name }) => {
    // The name of a nested Gmail label begins with the names of its parents.
    const ownName = name.slice(name.lastIndexOf('/') + 1)
    const { choice, probabilities } = judgeRelevance(ownName, { ...email, preview: '' })
    return { id, probability: 1 - probabilities.unrelated, isMatch: choice !== 'unrelated' }
  })
  const [best] = fits.filter(fit => fit.isMatch).toSorted((one, other) => other.probability - one.probability)
  return best
    ? { decision: 'matched', category_id: best.id, probability: best.probability }
    : { decision: 'unsure' }
}
