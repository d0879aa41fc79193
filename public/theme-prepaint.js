// Sets the colours of the last visit before the app has loaded. It is a file of its own because the
// page's policy forbids inline scripts. See src/themes/applied-theme.ts.
try {
  const { base, vars } = JSON.parse(localStorage.getItem('kiv.theme'))
  const root = document.documentElement
  const setMeta = (name, content) =>
    document.querySelector(`meta[name="${name}"]`)?.setAttribute('content', content)

  for (const [name, value] of Object.entries(vars)) {
    if (/^--(kiv|ion)-[a-z\d-]+$/.test(name) && /^[#\w(),.% -]*$/.test(value))
      root.style.setProperty(name, value)
  }
  if (base === 'light' || base === 'dark') {
    root.setAttribute('data-theme-base', base)
    // The colour of the empty page, until the style sheet is there.
    setMeta('color-scheme', base)
  }
  if (vars['--kiv-bg']) setMeta('theme-color', vars['--kiv-bg'])
} catch {
  // There is no usable snapshot. The app applies the theme once it runs.
}
