// Runs before each file of page tests. The files that one worker runs share their browser's storage.

localStorage.clear()
sessionStorage.clear()
