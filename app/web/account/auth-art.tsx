/** The name in three scripts among small marks, mixed, one glyph each. */
const GLYPHS = [..."v·βe*в△λl#·еμm*△лοo·#вv△·м*βe·о*ε"].slice(0, 34);
const TURN = Math.PI * (3 - Math.sqrt(5));

/** Evenly over the side of a ball that faces the person: what is near is large and clear, what is at the edge fades. */
const SPHERE = GLYPHS.map((glyph, index) => {
  const y = 1 - (2 * (index + 0.5)) / GLYPHS.length;
  const radius = Math.sqrt(1 - y * y);
  const [x, z] = [Math.cos(index * TURN) * radius, Math.sin(index * TURN) * radius];
  return { glyph, id: `${glyph}${index}`, x, y, near: (z + 1) / 2, delay: (index * 7) % GLYPHS.length };
});

/** The sign-in dialog's picture; it says nothing that anybody needs. */
export function AuthArt() {
  return (
    <div aria-hidden="true" className="auth-art">
      {SPHERE.map(({ glyph, id, x, y, near, delay }) => (
        <span
          key={id}
          style={{
            left: `calc(50% + ${(x * 150).toFixed(1)}px)`,
            top: `calc(88% + ${(y * 110).toFixed(1)}px)`,
            fontSize: 11 + near * 17,
            opacity: 0.12 + near * 0.6,
            animationDelay: `${delay * -0.31}s`,
          }}
        >
          {glyph}
        </span>
      ))}
    </div>
  );
}
