// Numbers the pages of a document, such as "2 / 3".
addEventListener('DOMContentLoaded', () => {
  const pages = document.querySelectorAll('.page')
  for (const [index, page] of pages.entries()) {
    const mark = document.createElement('span')
    mark.className = 'page-number'
    mark.textContent = `${index + 1} / ${pages.length}`
    page.append(mark)
  }
})
