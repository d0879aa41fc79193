/*
 * Checks how an SVG drawing becomes a single path fitted into a square of 100 by 100. Simple
 * shapes are compared with exact path text, while curves and arcs are measured by the browser's
 * own getBBox, which gives an independent answer. The remaining tests cover the reasons for
 * refusal, the length limit and drawings that carry scripts.
 */
import { expect, it } from 'vitest'
import { shapeImport } from '@/pages/look/shape-import'

const svg = (content: string, attributes = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}>${content}</svg>`

/** Returns the box that the browser itself finds around a path: x, y, width and height. */
function boxOf(path: string): number[] {
  // The path has to be attached to the document, because getBBox needs a rendered element.
  const page = document.body.appendChild(document.createElement('div'))
  page.innerHTML = svg(`<path d="${path}"/>`)
  const { x, y, width, height } = page.querySelector('path')!.getBBox()
  page.remove()
  return [x, y, width, height]
}

// The rectangle of 200 by 100 is scaled by 0.5 to 100 by 50 and centred, so y runs from 25 to 75.
// In the last case, "1110 0" reads as the flags 1 and 1 followed by the end point 10 0, since arc
// flags are one digit each.
it.each([
  ['a rectangle', '<rect width="200" height="100"/>', 'M0 25H100V75H0Z'],
  ['pairs after a move', '<path d="m10,10 10,0 0,10z"/>', 'M0 0L100 0L100 100Z'],
  ['a polygon', '<polygon points="0,0 4,0\n4,4"/>', 'M0 0L100 0L100 100Z'],
  ['flags without spaces', '<path d="M0 5a5 5 0 1110 0z"/>', 'M0 75A50 50 0 1 1 100 75Z'],
])('imports %s', (_, content, path) => {
  expect(shapeImport(svg(content))).toEqual({ ok: true, path, parts: 1 })
})

it.each([
  ['curves', 'M0 0C40 -90 60 90 100 0S20 140 0 60Q-80 30 -20 20T0 0Z'],
  ['reflections after other commands', 'M0 0S90 40 10 50T40 90Z'],
  ['turned arcs', 'M10 80A45 25 30 1 0 125 125A20 70 -50 0 1 10 80Z'],
  ['an arc whose radii do not reach', 'M0 0A1 2 20 0 1 30 40Z'],
  ['a hole and a corner at a distance', 'M0 0H50V50H0ZM10 10V40H40V10Zm90 90h9v9z'],
])('fits %s exactly into the square', (_, path) => {
  const found = shapeImport(svg(`<path d="${path}"/>`))
  // Narrows the result so that path can be read, and puts the reason into the failure.
  if (!found.ok) throw new Error(found.reason)
  const [x = 0, y = 0, width = 0, height = 0] = boxOf(found.path)
  expect(Math.max(width, height)).toBeCloseTo(100, 0)
  // Twice the start plus the size is twice the centre, so 100 on both axes means that the shape is
  // centred at 50.
  expect([x * 2 + width, y * 2 + height].map(Math.round)).toEqual([100, 100])
})

// A repeated reason covers separate causes: "invalid" stands for an arc flag of 2, numbers after a
// close and a rectangle without height. A path that only runs along a line and back counts as no
// shape.
it.each([
  ['not-svg', '<html/>'],
  ['not-svg', '<svg'],
  ['not-svg', ''],
  ['transform', svg('<g transform="scale(2)"/>')],
  ['transform', svg('<path d="M0 0H9V9Z"/>', 'transform="scale(2)"')],
  ['invalid', svg('<path d="M0 0A1 1 0 2 0 5 5Z"/>')],
  ['invalid', svg('<path d="M0 0H5V5Z 3 3"/>')],
  ['invalid', svg('<rect width="9"/>')],
  ['no-shape', svg('<defs><path d="M0 0H9V9Z"/></defs><text>A</text>')],
  ['no-shape', svg('<path d="M0 0H9Z"/>')],
  ['not-closed', svg('<polyline points="0,0 4,0 4,4"/>')],
  ['not-closed', svg('<path d="M0 0H9V9ZM5 5H6"/>')],
])('refuses a drawing with "%s": %s', (reason, drawing) => {
  expect(shapeImport(drawing)).toEqual({ ok: false, reason })
})

it('refuses an outline over the limit, and runs nothing of a drawing', () => {
  const points = Array.from({ length: 200_000 }, (_, index) => `${index % 977},${index % 991}`)
  const long = shapeImport(svg(`<polygon points="${points.join(' ')}"/>`))
  expect(long).toMatchObject({ ok: false, reason: 'too-long', length: expect.any(Number) })

  // The script, the failing image and the root's onload would each set the same global. The
  // drawing is still imported, since its path is valid.
  const script =
    '<script>globalThis.hasRun = true</script><image href="x" onerror="hasRun = true"/>'
  const hostile = svg(`${script}<path d="M0 0H9V9Z"/>`, 'onload="hasRun = true"')
  expect(shapeImport(hostile).ok).toBe(true)
  expect(globalThis).not.toHaveProperty('hasRun')
})
