export type WindowKind = 'main' | 'attachmentPreview' | 'emailDetail'

/** What a window shows for as long as it lives, by the query of its address. */
export const windowKindOf = (search: string): WindowKind => {
  const query = new URLSearchParams(search)
  if (query.get('preview') === '1') return 'attachmentPreview'
  return query.get('emailDetail') === '1' ? 'emailDetail' : 'main'
}
