const NO_STORAGE = {
  getItem: () => null,
  setItem() {
    throw new Error('This browser keeps no data')
  },
  removeItem() {},
}

// Where a browser keeps nothing for any page, the app runs on a store that is empty and always full.
try {
  localStorage.getItem('')
} catch {
  Object.defineProperty(window, 'localStorage', { value: NO_STORAGE })
}
