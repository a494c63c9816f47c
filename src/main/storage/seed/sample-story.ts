/** A beat's instruction, and the values of the prompt's inputs. */
export interface SampleBeat {
  /**
   * The number has to be unique in the whole story and not just in its scene, because the id of
   * the beat's node is made from it: beat 1 ends in 7001 and beat 4 in 7004. The count therefore
   * runs on across scenes, so the second scene holds beats 2 and 3 and the third scene begins with
   * 4. The next new beat takes 5. Giving a number twice would put two nodes with one id into the
   * sample, and renumbering changes the ids of existing beats.
   */
  number: number;
  /**
   * Ends up as one paragraph inside the beat's node, apart from the prose, which stands beside
   * that node in the document. The text is passed on as a single text node, so a line break in it
   * would not start a second paragraph.
   */
  instruction: string;
  /**
   * Keyed by the name of the input and copied unchanged into the node's attributes. The values are
   * unknown to the compiler, and the sample holds several shapes on purpose of none of its types:
   * words is a bare string in beats 1 and 4 but a list in beat 2, and context items are either
   * lore_entry with an id or loreEntries with an id and a name. Code that reads inputs from this
   * sample meets all of these. The entry ids sit inside JSON, so no foreign key checks them.
   */
  inputs: Record<string, unknown>;
}

/**
 * A scene does not know its own chapter or position; both come from its place in SAMPLE_STORY, and
 * so does its id. Appending a scene to a chapter leaves the other ids alone, while inserting one
 * earlier shifts those after it. That matters in chapter 1, whose second and third scenes are
 * given a label by position, and whose second scene is also linked to the station. A narrator
 * given by name becomes a first-person point of view with the id of that entry.
 */
export interface SampleSceneText {
  /**
   * Stored in a column of its own and not in the document, so it does not appear in the scene's
   * text. The column accepts null, but the sample requires a summary for each scene.
   */
  summary: string;
  /** The narrator, if the scene has one. Null is a point of view that the writer has removed. */
  narrator?: 'inspector' | null;
  /**
   * The blocks of the scene in reading order. Each string becomes exactly one paragraph and each
   * object one beat, told apart by typeof alone, so the objects need no tag. The first scene gives
   * two nodes, a beat and then a paragraph; the third gives six, a beat and five paragraphs. A
   * beat may also come last with no prose after it, as beat 3 does. Strings are not split or
   * parsed, so any markup in them would show up as plain characters.
   */
  text: (string | SampleBeat)[];
}

/**
 * Written out instead of built with sampleId, since sample-data.ts imports this module and an
 * import back would form a cycle. The last three characters, such as a01, contain a letter, so
 * they cannot collide with the decimal rows that sampleId produces. The constant has to stand
 * above SAMPLE_STORY, which reads it while the module loads. Its keys also serve as narrator
 * names: the scene rows look up the narrator here, so a new name in that type needs a key in this
 * object.
 */
export const SAMPLE_ENTRY_IDS = {
  keeper: '5b1f0c66-0d7e-4c43-9a55-2f6f3f0b1a01',
  inspector: '5b1f0c66-0d7e-4c43-9a55-2f6f3f0b1a02',
  station: '5b1f0c66-0d7e-4c43-9a55-2f6f3f0b1a03',
  gauge: '5b1f0c66-0d7e-4c43-9a55-2f6f3f0b1a04',
  clause: '5b1f0c66-0d7e-4c43-9a55-2f6f3f0b1a05',
  company: '5b1f0c66-0d7e-4c43-9a55-2f6f3f0b1a06',
} as const;

/** The scenes in reading order, grouped by chapter. */
export const SAMPLE_STORY: SampleSceneText[][] = [
  [
    {
      summary:
        'Ilse Maddox lands on Halden, where it has never rained. She has come to close the weather station. On her way from the pad to the door she counts the buckets. They are all standing the right way up.',
      narrator: 'inspector',
      text: [
        {
          number: 1,
          instruction:
            'Ilse arrives to shut the station down. She notices one small thing that makes no sense on a dry planet. Keep her cool and a little funny.',
          inputs: {
            words: 'opt_words_1',
            additionalContext: [{ type: 'lore_entry', id: SAMPLE_ENTRY_IDS.station }],
          },
        },
        'I counted eleven buckets between the landing pad and the door. I count things; it is what I am paid for. In forty years not one drop had fallen on Halden, and I had a form in my bag that said so, with a line at the bottom for the keeper to sign. But the buckets stood in a row under the edge of the roof, and every one of them had been put down the right way up.',
      ],
    },
    {
      summary:
        'Dario Quell shows the inspector around the station and answers everything that she asks. He is a bad liar and talks too much about pumps. She wants to see the rain gauge, and he says that the ladder is broken. When they come back the ladder is leaning against the wall, with its feet in mud.',
      narrator: null,
      text: [
        'Dario had swept. He had swept the control room, the pump room and the stairs, and then, since the shuttle was late, he had swept the ground outside, which was a planet.',
        '“You keep it very clean,” said the inspector. She had a gray case, gray gloves and a way of looking at a room as though she were writing down its weight.',
        '“There is not much else to do,” said Dario. “It doesn’t rain.”',
        {
          number: 2,
          instruction:
            'She asks simple questions, and he answers each of them with far too much detail. Nobody says what they are really talking about.',
          inputs: {
            words: ['opt_words_2'],
            additionalContext: [
              { type: 'loreEntries', id: SAMPLE_ENTRY_IDS.keeper, name: 'Dario Quell' },
              { type: 'loreEntries', id: SAMPLE_ENTRY_IDS.gauge, name: 'The Rain Gauge' },
            ],
          },
        },
        'He showed her the towers. There were nine of them, out on the plain, and each one breathed a thread of salt into the sky, day and night, so that a cloud might have something to hold on to. He explained the nozzles. He explained the salt. He heard himself explain the bucket in which the salt was carried.',
        '“And how many clouds?” she asked.',
        '“Oh, we get clouds.”',
        '“That wasn’t in the reports.”',
        '“Small ones,” said Dario. “They’re more of a smear.”',
        'She wrote down “smear.” The pencil was gray too. He wondered if they issued them, or if she went out and looked for them on her own time.',
        '“I’d like to see the gauge,” said Ilse Maddox.',
        'It was on the roof. It was a glass cylinder with a brass funnel on top, and for forty years someone had climbed up to it each morning, and had climbed down and written a nought in the book. There were fourteen thousand noughts. He could have shown her those.',
        '“The ladder’s broken,” he said.',
        '“What a shame.”',
        '“I’ve sent for a part.”',
        'They went out to look at the salt store. It took him an hour. He was rather proud of how long he could make the salt store last. When they came around the corner of the building again the sun was low, and the ladder was leaning against the wall where he had left it that morning, perfectly sound, with both its feet sunk two fingers deep in the ground.',
        'She looked at it for some time. “I have never seen that before,” she said. “On Halden. What would you call it?” And Dario, who had been awake since four and had nothing left to sweep, said, “Mud.”',
        {
          number: 3,
          instruction: 'What does she do with the word? Do not let her write it down yet.',
          inputs: { tone: [{ type: 'uiDropdown', id: 'opt_tone_quiet' }] },
        },
      ],
    },
    {
      summary:
        'At night Dario climbs up to the gauge and empties it. He remembers the eleven minutes when it rained, and how he stood outside in his socks. He has told no one, since the day it rains on Halden everything on it will belong to the company. Below him, in the guest room, the light is on.',
      narrator: null,
      text: [
        {
          number: 4,
          instruction:
            'Dario alone on the roof. He remembers the first rain. Then let him see that she is awake.',
          inputs: {
            words: 'opt_words_1',
            additionalContext: [{ type: 'lore_entry', id: SAMPLE_ENTRY_IDS.clause }],
          },
        },
        'He waited until two. Then he took off his boots, went up the ladder and lifted the funnel out of the glass. There were nine millimeters in it. It was the third time since the spring.',
        'The first time, he had thought that something was wrong with the pumps. He had run out in his socks to see, and it had come down on his head. It was cold, it was coming from everywhere, and it made a noise. Nobody had ever told him that it made a noise.',
        'It had lasted for eleven minutes. Afterward he had gone in and taken the contract down from its nail, and had read the clause again, all the way to the end. On the day that it first rains, it said. All land, it said, and all that is under the land.',
        'There were six hundred people down in the valley who had been told that they were farmers.',
        'He held the glass over the edge of the roof and tipped it out slowly, so that it should make no sound. It was then that he saw the yellow square on the ground below. In the guest room the light was on, and in the middle of the square there stood, quite still, the shadow of somebody who was counting.',
      ],
    },
  ],
  [
    {
      summary: 'At breakfast Ilse asks to see the book with the fourteen thousand noughts.',
      text: [
        'She read the book from the beginning. It took her all morning. There had been five keepers before him, and you could tell them apart by their noughts: the round, the narrow, the one that never quite closed.',
        '“Yours were very even,” said Ilse Maddox, with her finger on a day in spring. “Until here.”',
      ],
    },
    {
      summary: 'Settlers come up for their water ration, and one of them has brought back a bucket.',
      text: [
        'They came up on Thursdays, with the cart. Old Bertil Aas had his hat off before he got to the door. He had never done that before, and Dario saw the inspector see it.',
        '“You forgot this at our place,” said Bertil. He held out a bucket. There was a little green in the bottom of it, no bigger than a thumbnail, and he was carrying it as you would carry a bird.',
      ],
    },
    {
      summary: 'Dario finds out how many people have been keeping his secret.',
      text: [
        'It turned out that they all knew. They had known since the first night. Six hundred people had stood in their doors in the dark with their hands held out, and in the morning every one of them had gone to work and said what a dry year it was.',
        '“We thought that you didn’t know,” said Bertil. “We didn’t want to worry you.”',
      ],
    },
  ],
  [
    {
      summary: 'Ilse goes for a walk on her own and finds something growing under the north gutter.',
      narrator: 'inspector',
      text: [
        'I have closed thirty-one stations. You learn to walk around the back. Behind the pump house, where the gutter ended, there was a strip of ground as long as my arm, and it was green. Somebody had put a little fence around it, made out of forks.',
        'I looked at that fence for longer than I can account for in my report. Then I took out my handkerchief and covered it up, because the satellite comes over at noon.',
      ],
    },
    {
      summary: 'In the salt store the settlers talk about the clause, and nobody has an idea.',
      text: [
        'There were forty of them between the sacks, and one lamp. Someone said that you could hang tarpaulins. Someone said that you could pray for a drought, and there was a laugh at that, though it did not last.',
        '“It’ll rain again,” said Dario. “That’s the trouble. I’ve got quite good at it.”',
      ],
    },
    {
      summary: 'The wind turns, and for the first time the whole valley can smell what is coming.',
      text: [
        'It came over the plain in the afternoon. The goats noticed it first. They stood with their noses up, all facing the same way, like people at a station.',
        'Nobody on Halden had a word for it. It smelled of stone, and of iron, and of something that you had once been told about and had not believed.',
      ],
    },
  ],
  [
    {
      summary: 'Halden Water announces that its directors will arrive three days early.',
      text: [
        'The message was short. It congratulated the station on forty years. It hoped that there would be a small reception, and it asked, in the last line, whether the keeper had noticed any change in the weather.',
        'Dario read it twice. Then he went out and turned off the towers, one after another, all nine of them. It was a long walk, and in the west, over the hills, the sky had gone the color of slate.',
      ],
    },
    {
      summary: 'On the roof Dario and Ilse at last say aloud what each of them knows.',
      text: [
        '“I could report you,” she said. “I ought to have done it on the first day. It’s four lines on a form.”',
        '“Why didn’t you?” said Dario. She did not answer at once. She had taken off one of the gray gloves and was holding her bare hand out over the edge of the roof, with the palm up, as he had seen the others do.',
      ],
    },
  ],
  [
    {
      summary: 'The cloud has reached the valley, and the directors’ ship is in orbit.',
      text: [
        'By evening it had covered half the stars. The children had been sent to bed and had not gone. On every roof in the valley there were people with blankets, with sheets, with the sail of a boat that somebody’s grandfather had brought along for reasons of his own.',
        '“You can’t catch it all,” said Dario. “No,” said Bertil Aas. “But we’d like to have tried.”',
      ],
    },
    {
      summary: 'The directors land in fine shoes and ask to see the gauge.',
      text: [
        'There were three of them, and they had brought a photographer. They admired the towers. They admired the view, which was by now about forty yards.',
        '“And the gauge?” said the tallest. “I’m afraid the ladder’s broken,” said Ilse Maddox, before Dario had so much as opened his mouth.',
      ],
    },
  ],
  [
    {
      summary: 'It begins to rain during the speech, and Ilse has to decide what an inspector has seen.',
      narrator: 'inspector',
      text: [
        'The first drop fell on the tall one’s speech. He looked at it. He looked at the sky, and at me, because I was the person with the form. Six hundred people had stopped breathing. I could hear the second drop, and the third.',
        '“Condensation,” I said. “From the ship. You’ll find that it happens at every landing.” I had never told a lie in the course of my work before. It was surprisingly like all the other sentences.',
      ],
    },
    {
      summary: 'When the ship has gone, Ilse climbs up to the gauge and writes the entry for the day.',
      narrator: 'inspector',
      text: [
        'They left in a hurry, because of the shoes. It rained all night. Nobody slept, and nobody said a word about it. They only stood out there with their faces up, and now and then somebody laughed.',
        'At seven I went up the ladder. There were forty-one millimeters in the glass, and I have never seen anything so clear. I poured it on the forks. Then I sat down in front of the book, sharpened my pencil, and drew a nought. I made it nice and round. I thought that I might be doing it for some time.',
      ],
    },
  ],
];
