/*
 * Checks that transformations compose so that the one added last acts first on a point, and that
 * inversion undoes a matrix or leaves a singular one alone.
 */
import { expect, test } from 'vitest'
import { Matrix } from './dom-matrix'

/**
 * Adding 0 turns -0 into 0, which `toEqual` tells apart.
 */
const flat = ({ a, b, c, d, e, f }: Matrix) => [a, b, c, d, e, f].map(value => value + 0)

test('composes and inverts transformations in the order that DOMMatrix does', () => {
  const matrix = new Matrix().scale(2, 4).translate(3, 5)
  expect(flat(matrix)).toEqual([2, 0, 0, 4, 6, 20])
  expect(flat(new Matrix().translate(3, 5).preMultiplySelf(new Matrix().scale(2, 4)))).toEqual(flat(matrix))

  const sheared = [1, 2, 3, 4, 5, 6]
  expect(flat(new Matrix(sheared).invertSelf().multiplySelf(new Matrix(sheared)))).toEqual([1, 0, 0, 1, 0, 0])
  expect(flat(new Matrix([1, 2, 2, 4, 5, 6]).invertSelf())).toEqual([1, 2, 2, 4, 5, 6])
})
