/** Text in which "Scene 7" never breaks in two. */
export const PartNames = ({ children }: { children: string }) =>
  children.split(/(\p{L}+ \d+)/u).map((piece, index) =>
    index % 2 ? (
      <span key={index} style={{ whiteSpace: 'nowrap' }}>
        {piece}
      </span>
    ) : (
      piece
    ),
  );
