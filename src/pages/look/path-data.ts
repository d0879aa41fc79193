/** One command of an outline: an upper-case letter, and its numbers in absolute coordinates. */
export interface Step {
  command: string
  numbers: number[]
}

export interface Outline {
  steps: Step[]
  isClosed: boolean
}

/** The number of arguments of each path command. */
const ARGUMENTS = new Map(
  Object.entries({ M: 2, L: 2, T: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, A: 7, Z: 0 }),
)
const NUMBER = /[\s,]*([+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?)/y
/** The fourth and fifth argument of an arc. They may stand without a space before the next number. */
const FLAG = /[\s,]*([01])/y
const LETTER = /[\s,]*([a-zA-Z])/y
const END = /[\s,]*$/y

/** Reads texts such as "1 2,3" from the start, piece by piece. */
class Scanner {
  #position = 0

  constructor(private readonly text: string) {}

  read(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.#position
    const found = pattern.exec(this.text)
    if (found) this.#position = pattern.lastIndex
    return found?.[1] ?? found?.[0]
  }

  readNumber(pattern = NUMBER): number | undefined {
    const value = Number(this.read(pattern) ?? NaN)
    return Number.isFinite(value) ? value : undefined
  }

  isAtEnd(): boolean {
    END.lastIndex = this.#position
    return END.test(this.text)
  }
}

/** Reads a list of coordinates, such as a polygon's. Returns undefined if anything else is in it. */
export function parseNumbers(text: string): number[] | undefined {
  const scanner = new Scanner(text)
  const numbers: number[] = []
  while (!scanner.isAtEnd()) {
    const number = scanner.readNumber()
    if (number === undefined) return undefined
    numbers.push(number)
  }
  return numbers
}

/** Reads SVG path data. Returns undefined if it is malformed. */
export function parsePathData(data: string): Outline[] | undefined {
  const scanner = new Scanner(data)
  const outlines: Outline[] = []
  let open: Outline | undefined
  let [x, y] = [0, 0]
  let start = [0, 0]
  let letter: string | undefined

  while (!scanner.isAtEnd()) {
    letter = scanner.read(LETTER) ?? letter
    const command = letter?.toUpperCase() ?? ''
    const count = ARGUMENTS.get(command)
    if (!letter || count === undefined) return undefined
    if (command === 'Z') {
      if (!open) return undefined
      open.isClosed = true
      open = undefined
      ;[x, y] = start as [number, number]
      letter = undefined // Numbers must not follow.
      continue
    }
    const numbers = readArguments(scanner, command, count)
    if (!numbers) return undefined
    if (letter !== command) makeAbsolute(command, numbers, x, y)
    if (command === 'M' || !open) {
      if (command === 'M') start = numbers
      open = { steps: [{ command: 'M', numbers: [...start] }], isClosed: false }
      outlines.push(open)
    }
    if (command !== 'M') open.steps.push({ command, numbers })
    ;[x, y] = endOf({ command, numbers }, x, y)
    // Further pairs after a move are lines.
    if (command === 'M') letter = letter === 'm' ? 'l' : 'L'
  }
  return outlines
}

/** Returns the point where a step that began at (x, y) ends. */
export function endOf({ command, numbers }: Step, x: number, y: number): [number, number] {
  const [beforeLast = x, last = y] = numbers.slice(-2)
  if (command === 'H') return [beforeLast, y]
  if (command === 'V') return [x, beforeLast]
  return [beforeLast, last]
}

function readArguments(scanner: Scanner, command: string, count: number): number[] | undefined {
  const numbers: number[] = []
  for (let index = 0; index < count; index++) {
    const isFlag = command === 'A' && (index === 3 || index === 4)
    const number = scanner.readNumber(isFlag ? FLAG : NUMBER)
    if (number === undefined) return undefined
    numbers.push(number)
  }
  return numbers
}

function makeAbsolute(command: string, numbers: number[], x: number, y: number): void {
  const first = command === 'A' ? 5 : 0
  for (let index = first; index < numbers.length; index++) {
    const isX = command !== 'V' && (index - first) % 2 === 0
    numbers[index]! += isX ? x : y
  }
}
