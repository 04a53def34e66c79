// Numbers a slide by its file name, such as "03.html".
addEventListener('DOMContentLoaded', () => {
  const number = Number.parseInt(location.pathname.split('/').at(-1), 10)
  if (!number) return
  const mark = document.createElement('span')
  mark.className = 'page-number'
  mark.textContent = String(number)
  document.body.append(mark)
})
