/** The product's name in three scripts, mixed with symbols. One character per glyph. */
const GLYPHS = [..."v·βeв△λl#еμm·лοo*мv#βe△вl·οm*еo·лμ"];
const TURN = Math.PI * (3 - Math.sqrt(5));
const RADIUS = 74;

/** Distributes the glyphs evenly on a hemisphere: large and clear in the centre, small and faint at the edge. */
const SPHERE = GLYPHS.map((glyph, index) => {
  const near = 1 - (index + 0.5) / GLYPHS.length;
  const radius = RADIUS * Math.sqrt(1 - near * near);
  const [x, y] = [Math.cos(index * TURN) * radius, Math.sin(index * TURN) * radius];
  return { glyph, id: `${glyph}${index}`, x, y, near, delay: ((index * 7) % GLYPHS.length) * -0.31 };
});

/** Decorative image of the sign-in dialog. */
export function AuthArt() {
  return (
    <div aria-hidden="true" className="auth-art">
      {SPHERE.map(({ glyph, id, x, y, near, delay }) => (
        <span
          key={id}
          style={{
            left: `calc(50% + ${x.toFixed(1)}px)`,
            top: `${(88 + y).toFixed(1)}px`,
            fontSize: 9 + near * 13,
            opacity: 0.16 + near * 0.7,
            animationDelay: `${delay}s`,
          }}
        >
          {glyph}
        </span>
      ))}
    </div>
  );
}
