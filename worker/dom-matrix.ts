// Some libraries expect the browser's DOMMatrix when they load. This is the part of it that they use.

const INDEXES = [1, 2, 3, 4] as const
type Index = (typeof INDEXES)[number]
type Cell = `m${Index}${Index}`

const CELLS = INDEXES.flatMap(column => INDEXES.map(row => `m${column}${row}` as const))
/**
 * The order matters: `Object.values` yields the cells from a to f, which is how six values are
 * read and written.
 */
const ALIASES = { a: 'm11', b: 'm12', c: 'm21', d: 'm22', e: 'm41', f: 'm42' } as const
const IDENTITY = CELLS.map(cell => Number(cell[1] === cell[2]))

/** Declares the cells and their aliases, which are defined by loops below. */
const Cells = Object as unknown as new () => Record<Cell | keyof typeof ALIASES, number>

export class Matrix extends Cells {
  /**
   * Sixteen values run column by column: m11, m12 and so on. Six are laid over the identity, and
   * any other length gives the plain identity.
   */
  constructor(values?: ArrayLike<number>) {
    super()
    this.#fill(CELLS, values?.length === 16 ? values : IDENTITY)
    if (values?.length === 6) this.#fill(Object.values(ALIASES), values)
  }

  translate(x = 0, y = 0, z = 0) {
    return this.multiply(new Matrix([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1]))
  }

  scale(x = 1, y = x, z = 1) {
    return this.multiply(new Matrix([x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1]))
  }

  multiply(other: Matrix) {
    return new Matrix(product(this, other))
  }

  multiplySelf(other: Matrix) {
    return this.#fill(CELLS, product(this, other))
  }

  preMultiplySelf(other: Matrix) {
    return this.#fill(CELLS, product(other, this))
  }

  /** Inverts only the two-dimensional part. */
  invertSelf() {
    // Copies the values before `#fill` starts to overwrite their cells.
    const { a, b, c, d, e, f } = this
    const determinant = a * d - b * c
    // A singular matrix has no inverse and stays unchanged, without an error.
    if (determinant === 0) return this
    const inverse = [d, -b, -c, a, c * f - d * e, b * e - a * f].map(value => value / determinant)
    return this.#fill(Object.values(ALIASES), inverse)
  }

  #fill(cells: Cell[], values: ArrayLike<number>) {
    for (const [index, cell] of cells.entries()) this[cell] = values[index]
    return this
  }
}

// The accessors on the prototype store nothing themselves, so a and m11 cannot drift apart.
for (const [alias, cell] of Object.entries(ALIASES))
  Object.defineProperty(Matrix.prototype, alias, {
    get(this: Matrix) {
      return this[cell]
    },
    set(this: Matrix, value: number) {
      this[cell] = value
    },
  })

/**
 * Returns a new array in the order of `CELLS`, so `#fill` can overwrite an operand with it. For
 * scale(2, 4) times translate(3, 5), m41 is 2 * 3 = 6.
 */
const product = (left: Matrix, right: Matrix) =>
  INDEXES.flatMap(column =>
    INDEXES.map(row => INDEXES.reduce((sum, k) => sum + left[`m${k}${row}`] * right[`m${column}${k}`], 0)),
  )

// A DOMMatrix that the runtime already has is kept.
if (!('DOMMatrix' in globalThis)) Object.assign(globalThis, { DOMMatrix: Matrix })
