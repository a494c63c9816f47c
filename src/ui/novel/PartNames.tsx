/** A text without line breaks inside of names such as "Scene 7". */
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
