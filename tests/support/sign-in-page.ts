/** Returns the address of the first link on a page of the backend whose text begins with `text`. */
export const linkOnPage = async (address: string, text = ''): Promise<string> => {
  const page = await (await fetch(address)).text()
  const [, link] = new RegExp(`href="([^"]+)">${RegExp.escape(text)}`).exec(page) ?? []
  if (!link) throw new Error(`No link "${text}" on the page: ${page}`)
  return link.replaceAll('&amp;', '&')
}
